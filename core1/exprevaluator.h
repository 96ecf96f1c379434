#pragma once

// Conditions such as "!$WIN32&&($POSIX||1)": symbols, numbers (0 is false), "!", "&&", "||" and parentheses.
// The two operators are equally strong and bind from the left, so "$A||$B&&$C" is "($A||$B)&&$C".

// Receives a symbol with its "$", such as "$WIN32". Returns 1 if it is true, else 0.
typedef int ( *GetSymbolProc_t )( const char *pchSymbol );

// Evaluates a condition, and calls pfnGetSymbol for every symbol in it. Reading stops at the first character that cannot belong
// to the condition. Malformed text gives a warning, and a missing operand counts as false. A condition with more than 256
// nested levels is false. Returns false only if pExpression is NULL. Any thread may call this.
bool EvaluateExpression( bool *pResult, const char *pExpression, GetSymbolProc_t pfnGetSymbol );
