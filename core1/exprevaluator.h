#pragma once

// Conditions such as "!$WIN32&&($POSIX||1)": symbols, numbers (0 is false), "!", "&&", "||" and parentheses.
// The two operators are equally strong and bind from the left, so "$A||$B&&$C" is "($A||$B)&&$C".

// Given a symbol with its "$": 1 when it holds, else 0.
typedef int ( *GetSymbolProc_t )( const char *pchSymbol );

// Reads up to the first character that cannot continue the condition, and asks for every symbol on the way,
// in order. Malformed text is warned about and a missing operand is false; a condition nested deeper than
// 256 levels is false as a whole. Fails only for a NULL text. Any thread may call it.
bool EvaluateExpression( bool *pResult, const char *pExpression, GetSymbolProc_t pfnGetSymbol );
