#pragma once

// "Counter001" of counter_module.cpp: one object, which counts from 41.
class ICounter
{
public:
	virtual int Next() = 0;

protected:
	~ICounter() = default;
};
