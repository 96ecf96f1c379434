#pragma once

// Compressed data and archives, made and read by Python's modules, which share no code with the library's own.

#include <string>

// Lines of words that shrink to about a third, and depend on the seed alone.
std::string CompressibleBytes( size_t cub, unsigned nSeed = 1 );

// The bytes that an expression yields. It sees the input as `data`, and the modules gzip, io, zipfile and zlib.
std::string EvaluatePython( const std::string &strExpression, std::string_view input = {} );

// The ZIP archive that one line of statements writes to the zipfile.ZipFile `z`, which deflates unless told otherwise.
// They see the input as `data`, and `entry( name, mode )` makes a ZipInfo with that Unix mode.
std::string ZipFromPython( const std::string &strStatements, std::string_view input = {} );

// Fields of a member, by their offset in its local header.
enum EZipField
{
	k_EZipFieldMethod = 8,
	k_EZipFieldCRC = 14,
	k_EZipFieldCompressedSize = 18,
	k_EZipFieldSize = 22,
};

// With the low cub bytes of a number written over them, little-endian. A negative offset counts from the end.
std::string Patched( std::string strBytes, int iOffset, unsigned unValue, size_t cub = 4 );

// An archive of one member, with a field changed in both of its headers.
std::string WithZipField( const std::string &strZip, EZipField eField, unsigned unValue );
