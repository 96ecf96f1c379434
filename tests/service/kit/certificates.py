"""Certificates. They are made on first use in a test's folder; none lies in the repository."""

import datetime
import ipaddress

from cryptography import x509
from cryptography.hazmat.primitives import hashes
from cryptography.hazmat.primitives.asymmetric import ec, rsa

from .keys import PEM, load_or_make_key

DAY = datetime.timedelta(days=1)

LOOPBACK_NAMES = [
    x509.DNSName("localhost"),
    x509.DNSName("127.0.0.1"),  # The library matches hosts against DNS names only.
    x509.IPAddress(ipaddress.ip_address("127.0.0.1")),
]

# Each kind of certificate, with its alternative names. The common name is always "localhost".
CERTIFICATES = {
    "good": LOOPBACK_NAMES,
    "wrong-name": [x509.DNSName("other.example")],
    "wildcard": [x509.DNSName("*.service.example"), x509.DNSName("*.0.0.1")],
    "common-name": [],
    "unknown-authority": LOOPBACK_NAMES,
    "expired": LOOPBACK_NAMES,
}


class Authority:
    """A certificate authority; NAME.pem in the folder is its own certificate."""

    def __init__(self, folder, name):
        self.name = name
        self.key = load_or_make_key(folder / f"{name}.key", lambda: ec.generate_private_key(ec.SECP256R1()))
        own = self.issue(name, self.key, [x509.BasicConstraints(ca=True, path_length=None)])
        (folder / f"{name}.pem").write_bytes(own)

    def issue(self, common_name, key, extensions, expired=False):
        """A certificate for the key, as PEM."""
        now = datetime.datetime.utcnow()
        builder = x509.CertificateBuilder(
            issuer_name=_distinguished_name(self.name),
            subject_name=_distinguished_name(common_name),
            public_key=key.public_key(),
            serial_number=x509.random_serial_number(),
            not_valid_before=now - 30 * DAY,
            not_valid_after=now - DAY if expired else now + 30 * DAY,
        )
        for extension in extensions:
            builder = builder.add_extension(extension, critical=False)
        return builder.sign(self.key, hashes.SHA256()).public_bytes(PEM)


def _distinguished_name(common_name):
    return x509.Name([x509.NameAttribute(x509.NameOID.COMMON_NAME, common_name)])


class Certificates:
    """A server's certificates, good and bad, all for one key."""

    def __init__(self, folder):
        self.folder = folder
        self.key_path = folder / "server.key"
        self.key = load_or_make_key(self.key_path, lambda: rsa.generate_private_key(65537, 2048))
        self.trusted = Authority(folder, "authority")
        self.stranger = Authority(folder, "stranger")

    def path_of(self, kind):
        """The file of one of CERTIFICATES."""
        path = self.folder / f"{kind}.pem"
        if not path.exists():
            names = CERTIFICATES[kind]
            extensions = [x509.SubjectAlternativeName(names)] if names else []
            issuer = self.stranger if kind == "unknown-authority" else self.trusted
            path.write_bytes(issuer.issue("localhost", self.key, extensions, expired=kind == "expired"))
        return path
