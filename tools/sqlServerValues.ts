// SQL Server values as a real server sends them, for the scripted one.
import { bytes, inChunks, int, integer, nvarchar, say, sized, types } from "./scriptedSqlServer.ts";

/**
 * Builds the column descriptions and value bytes of SQL Server types by hand, next to the text
 * expected for each. The helpers below encode the parts that several rows need, and at the end the
 * rows are joined into one reply with all columns, a single row and the closing message. The order
 * of the rows therefore sets the order of the columns. Dates are sent as days since 0001-01-01,
 * which is 719162 days before 1970-01-01: "0001-01-01" gives 0 and "2024-01-01" gives 19723 +
 * 719162 = 738885.
 */
const day = (text: string) => integer(Date.parse(text) / 86_400_000 + 719_162, 3);
/**
 * The amount is counted in ten-thousandths, and its upper half is sent before its lower half. The
 * shift keeps the sign while the mask leaves the lower half unsigned, so -9223372036854775807n is
 * split into -2147483648 and 1.
 */
const money = (value: bigint) => Buffer.concat([integer(value >> 32n, 4), integer(value & 0xffffffffn, 4)]);
/**
 * The leading length doesn't count its own four bytes. The 2 stands for the type byte and the byte
 * that holds the length of the description. A bigint has no description and 8 bytes of value, so
 * its length is 10; the decimal has 2 and 17, so 21. A length of 0 means null, which the table
 * writes without this helper.
 */
const variant = (type: number, described: Buffer, value: Buffer) =>
    Buffer.concat([integer(2 + described.length + value.length, 4), bytes(type, described.length), described, value]);

const real = Buffer.alloc(4);
// Four bytes can't hold 0.1 exactly. Widened to a double, the value would print as
// 0.10000000149011612, but the table expects "0.1".
real.writeFloatLE(0.1);
const double = Buffer.alloc(8);
// This sum isn't the double nearest to 0.3, so all 17 digits of 0.30000000000000004 are needed to
// tell them apart.
double.writeDoubleLE(0.1 + 0.2);
/**
 * Serves as both the bytes sent and the value expected, since spatial values are compared as
 * bytes, not as text.
 */
const point = bytes(0, 0, 0, 0, 1, 12);
/** Each value with the type and kind of its column, the bytes of the type and the value, and the text that a person should see. */
export const sqlServerValues: [type: string, kind: string, described: Buffer, sent: Buffer, value: string | Buffer | null][] = [
    [
        "decimal(38,10)",
        "number",
        bytes(0x6a, 17, 38, 10),
        sized(bytes(0), integer(12345678901234567890123456780123456789n, 16)),
        "-1234567890123456789012345678.0123456789",
    ],
    ["numeric(3,3)", "number", bytes(0x6c, 5, 3, 3), sized(bytes(1), integer(5, 4)), "0.005"],
    ["money", "number", bytes(0x6e, 8), sized(money(-9223372036854775807n)), "-922337203685477.5807"],
    ["smallmoney", "number", bytes(0x6e, 4), sized(integer(-1, 4)), "-0.0001"],
    ["bigint", "number", bytes(0x26, 8), sized(integer(9007199254740993n, 8)), "9007199254740993"],
    ["int", "integer", types.int, int(-7), "-7"],
    ["int", "integer", types.int, int(null), null],
    ["bit", "boolean", bytes(0x68, 1), sized(bytes(1)), "1"],
    ["real", "number", bytes(0x6d, 4), sized(real), "0.1"],
    ["float", "number", bytes(0x6d, 8), sized(double), "0.30000000000000004"],
    ["datetime2(7)", "timestamp", bytes(0x2a, 7), sized(integer(863999999999n, 5), day("9999-12-31")), "9999-12-31 23:59:59.9999999"],
    ["datetime", "timestamp", bytes(0x6f, 8), sized(integer(45000, 4), integer(25919999, 4)), "2023-03-17 23:59:59.997"],
    ["datetime", "timestamp", bytes(0x6f, 8), sized(integer(-53690, 4), integer(0, 4)), "1753-01-01 00:00:00.000"],
    ["smalldatetime", "timestamp", bytes(0x6f, 4), sized(integer(45000, 2), integer(1439, 2)), "2023-03-17 23:59:00"],
    ["date", "date", bytes(0x28), sized(day("0001-01-01")), "0001-01-01"],
    ["time(7)", "time", bytes(0x29, 7), sized(integer(1, 5)), "00:00:00.0000001"],
    [
        "datetimeoffset(7)",
        "instant",
        bytes(0x2b, 7),
        sized(integer(842400000001n, 5), day("2024-02-28"), integer(330, 2)),
        "2024-02-29 04:54:00.0000001 +05:30",
    ],
    [
        "datetimeoffset(0)",
        "instant",
        bytes(0x2b, 0),
        sized(integer(3600, 3), day("2024-01-01"), integer(-480, 2)),
        "2023-12-31 17:00:00 -08:00",
    ],
    [
        "sql_variant",
        "text",
        types.variant,
        variant(0x6c, bytes(38, 4), Buffer.concat([bytes(1), integer(12345678901234567891234n, 16)])),
        "1234567890123456789.1234",
    ],
    [
        "sql_variant",
        "text",
        types.variant,
        variant(0x2a, bytes(7), Buffer.concat([integer(1, 5), day("2024-01-01")])),
        "2024-01-01 00:00:00.0000001",
    ],
    ["sql_variant", "text", types.variant, variant(0x3c, bytes(), money(12345678901234567n)), "1234567890123.4567"],
    ["sql_variant", "text", types.variant, variant(0x7f, bytes(), integer(9007199254740993n, 8)), "9007199254740993"],
    ["sql_variant", "text", types.variant, integer(0, 4), null],
    ["nvarchar(4000)", "text", types.nvarchar, nvarchar("Zoë 😀"), "Zoë 😀"],
    ["nvarchar(4000)", "text", types.nvarchar, nvarchar(""), ""],
    ["varbinary(9)", "binary", bytes(0xa5, 9, 0), Buffer.concat([integer(2, 2), bytes(0, 255)]), bytes(0, 255)],
    [
        "uniqueidentifier",
        "text",
        bytes(0x24, 16),
        sized(Buffer.from("33221100554477668899aabbccddeeff", "hex")),
        "00112233-4455-6677-8899-AABBCCDDEEFF",
    ],
    ["xml", "xml", types.xml, inChunks(Buffer.from("<a/>", "utf16le")), "<a/>"],
    ["geometry", "spatial", types.udt("geometry"), inChunks(point), point],
    ["hierarchyid", "binary", types.udt("hierarchyid"), inChunks(bytes(0x58)), bytes(0x58)],
];

/** All values in one row. */
export const allSqlServerValues = Buffer.concat([
    say.columns(...sqlServerValues.map(([name, , described]): [string, Buffer] => [name, described])),
    say.row(...sqlServerValues.map((case_) => case_[3])),
    say.done({ rows: 1, last: true }),
]);
