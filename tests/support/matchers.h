#pragma once

// GoogleMock's matchers (HasSubstr, ElementsAre ...). Its header has a function named Assert, which our
// macro must not meet; through this one it can be included in any order.

#pragma push_macro( "Assert" )
#undef Assert
#include <gmock/gmock.h>
#pragma pop_macro( "Assert" )
