"""Private keys. They are made on first use in a test's folder; none lies in the repository."""

import subprocess

from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding

from .wire import Violation

PEM = serialization.Encoding.PEM


def load_or_make_key(path, make):
    """The private key in a PEM file. Without the file, `make` gives the key, which is then saved."""
    if path.exists():
        return serialization.load_pem_private_key(path.read_bytes(), password=None)
    key = make()
    path.touch(mode=0o600)
    path.write_bytes(key.private_bytes(PEM, serialization.PrivateFormat.PKCS8, serialization.NoEncryption()))
    return key


class ServiceKey:
    """An RSA key of the kind that the service uses for channels and for manifests."""

    def __init__(self, path):
        self.key = load_or_make_key(path, self._generate)

    @property
    def public_hex(self):
        """The public half, as a client's setting holds it."""
        form = (serialization.Encoding.DER, serialization.PublicFormat.SubjectPublicKeyInfo)
        return self.key.public_key().public_bytes(*form).hex()

    def decrypt(self, block):
        """What a client encrypted for this key."""
        try:
            return self.key.decrypt(block, padding.OAEP(padding.MGF1(hashes.SHA1()), hashes.SHA1(), label=None))
        except ValueError:
            raise Violation("a key block that does not decrypt") from None

    def sign(self, data):
        """A PKCS#1 v1.5 signature over SHA-1."""
        return self.key.sign(data, padding.PKCS1v15(), hashes.SHA1())

    @staticmethod
    def _generate():
        # The service's keys have 160 bytes, which takes a one-byte exponent; `cryptography` offers no 17.
        options = ["-pkeyopt", "rsa_keygen_bits:1024", "-pkeyopt", "rsa_keygen_pubexp:17"]
        made = subprocess.run(["openssl", "genpkey", "-algorithm", "RSA", *options], capture_output=True, check=True)
        return serialization.load_pem_private_key(made.stdout, password=None)


class UniverseKey(ServiceKey):
    """The key of the public universe. Its public half goes into the folder's developer configuration file."""

    def __init__(self, folder):
        super().__init__(folder / "universe.key")
        (folder / "tavok_dev.cfg").write_text(f'@PublicKeyUniversePublic "{self.public_hex}"\n')
