/*
 * Checks which folder under the home directory becomes the user's base folder. Each case builds a
 * fresh home, optionally with links inside .tavok, then a run with that home sets the environment
 * variable, names a universe and asks for the folder. The universe handed over outranks the
 * variable, which counts where the universe is invalid.
 */
#include "common/settings/clientdirectories.h"

#include "tests/support/ownhome.h"

#include <filesystem>

namespace fs = std::filesystem;

TEST( ClientDirectories, TheFirstCallFixesTheFolderOfItsUniverse )
{
	enum EInDotTavok
	{
		k_ENothing,
		k_ELinksToFolder,
		k_ELinksToFile,
	};
	const struct
	{
		EUniverse m_eUniverse;
		const char *m_pchVariable;
		EInDotTavok m_eInDotTavok;
		const char *m_pchExpected;
	} rgCases[] = {
		{ k_EUniversePublic, "2", k_ENothing, "Tavok" },
		{ k_EUniversePublic, "", k_ELinksToFolder, "tavok-target" },
		{ k_EUniversePublic, "", k_ELinksToFile, "Tavok" },
		{ k_EUniverseBeta, "", k_ENothing, "TavokBeta" },
		{ k_EUniverseBeta, "", k_ELinksToFolder, "tavokbeta-target" },
		{ k_EUniverseInternal, "", k_ELinksToFolder, "TavokInternal" },
		{ k_EUniverseDev, "", k_ELinksToFolder, "TavokDev" },
		{ k_EUniverseInvalid, "", k_ENothing, "Tavok" },
		{ k_EUniverseInvalid, "2", k_ENothing, "TavokBeta" },
		{ k_EUniverseInvalid, "5", k_ENothing, "Tavok" },
		{ k_EUniverseInvalid, "-1", k_ENothing, "Tavok" },
	};
	for ( const auto &test : rgCases )
	{
		CTempDir home;
		fs::create_directory( home.Path( ".tavok" ) );
		for ( std::string strName : { "tavok", "tavokbeta" } )
		{
			std::string strTarget = home.Path( strName + "-target" );
			if ( test.m_eInDotTavok == k_ENothing )
				continue;
			// Writing a file below the target makes the target a folder; writing the target itself
			// makes it a plain file, and a link to that is passed over in favour of the default
			// name.
			WriteWholeFile( test.m_eInDotTavok == k_ELinksToFile ? strTarget : strTarget + "/file", "" );
			fs::create_symlink( strTarget, home.Path( ".tavok/" + strName ) );
		}

		RunWithHome( home, [&] {
			setenv( "TavokUniverse", test.m_pchVariable, 1 );
			SetBaseFolderUniverse( test.m_eUniverse );
			EXPECT_EQ( GetUserBaseFolder(), home.Path( test.m_pchExpected ) );
			// Asking for another universe afterwards still gives the first answer.
			EXPECT_EQ( GetUserBaseFolderForUniverse( k_EUniverseInternal ), home.Path( test.m_pchExpected ) );
		} );
	}
}
