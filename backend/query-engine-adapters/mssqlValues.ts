// Converts SQL Server's values from their bytes on the wire to exact text.
import { singleText } from "./singleText.ts";

/** Days from 0001-01-01, the first day of the newer types, to 1970-01-01 and to 1900-01-01, the first day of the older ones. */
const daysBefore1970 = 719_162;
const daysBefore1900 = 693_595;
const secondsOfDay = 86_400n;

/** Reads an unsigned integer of any length, the lowest byte first. */
function readInteger(bytes: Buffer): bigint {
    let value = 0n;
    for (let at = bytes.length - 1; at >= 0; at--) {
        value = (value << 8n) | BigInt(bytes[at]!);
    }
    return value;
}

function decimal(value: bigint, scale: number): string {
    const digits = String(value < 0n ? -value : value).padStart(scale + 1, "0");
    const whole = digits.length - scale;
    return `${value < 0n ? "-" : ""}${digits.slice(0, whole)}${scale > 0 ? `.${digits.slice(whole)}` : ""}`;
}

const day = (daysFromFirst: number): string => new Date((daysFromFirst - daysBefore1970) * 86_400_000).toISOString().slice(0, 10);

const two = (value: number): string => String(value).padStart(2, "0");

/** Formats a time of day, which is counted in fractions of a second with `scale` digits. */
function clock(units: bigint, scale: number): string {
    const unitsOfSecond = 10n ** BigInt(scale);
    const seconds = Number(units / unitsOfSecond);
    const fraction = scale > 0 ? `.${String(units % unitsOfSecond).padStart(scale, "0")}` : "";
    return `${two(Math.floor(seconds / 3600))}:${two(Math.floor(seconds / 60) % 60)}:${two(seconds % 60)}${fraction}`;
}

/** The time is stored in UTC, followed by the offset of its time zone in minutes. */
function timeWithOffset(bytes: Buffer, scale: number): string {
    const zone = bytes.readInt16LE(bytes.length - 2);
    const unitsOfSecond = 10n ** BigInt(scale);
    const unitsOfDay = secondsOfDay * unitsOfSecond;
    const days = BigInt(bytes.readUIntLE(bytes.length - 5, 3));
    const units = days * unitsOfDay + readInteger(bytes.subarray(0, -5)) + BigInt(zone * 60) * unitsOfSecond;
    const distance = Math.abs(zone);
    const offset = `${zone < 0 ? "-" : "+"}${two(Math.floor(distance / 60))}:${two(distance % 60)}`;
    return `${day(Number(units / unitsOfDay))} ${clock(units % unitsOfDay, scale)} ${offset}`;
}

const money = (bytes: Buffer): string =>
    decimal(bytes.length === 4 ? BigInt(bytes.readInt32LE()) : (BigInt(bytes.readInt32LE()) << 32n) | BigInt(bytes.readUInt32LE(4)), 4);

/** Reads a DATETIME, which counts three-hundredths of a second, or a SMALLDATETIME, which counts minutes. */
function oldTime(bytes: Buffer): string {
    if (bytes.length === 4) {
        return `${day(daysBefore1900 + bytes.readUInt16LE())} ${clock(BigInt(bytes.readUInt16LE(2) * 60), 0)}`;
    }
    const milliseconds = BigInt(Math.round((bytes.readUInt32LE(4) * 10) / 3));
    return `${day(daysBefore1900 + bytes.readInt32LE())} ${clock(milliseconds, 3)}`;
}

type Reader = (bytes: Buffer, scale: number) => string;

const numeric: Reader = (bytes, scale) => {
    const size = readInteger(bytes.subarray(1));
    return decimal(bytes[0] === 1 ? size : -size, scale);
};

/** By the driver's names of the types. Types that the driver itself reads exactly are left out. */
export const exactReaders: Partial<Record<string, Reader>> = {
    NumericN: numeric,
    DecimalN: numeric,
    SmallMoney: money,
    Money: money,
    MoneyN: money,
    SmallDateTime: oldTime,
    DateTime: oldTime,
    DateTimeN: oldTime,
    Date: (bytes) => day(bytes.readUIntLE(0, 3)),
    Time: (bytes, scale) => clock(readInteger(bytes), scale),
    DateTime2: (bytes, scale) => `${day(bytes.readUIntLE(bytes.length - 3, 3))} ${clock(readInteger(bytes.subarray(0, -3)), scale)}`,
    DateTimeOffset: timeWithOffset,
    Real: (bytes) => singleText(bytes.readFloatLE()),
    FloatN: (bytes) => (bytes.length === 4 ? singleText(bytes.readFloatLE()) : String(bytes.readDoubleLE())),
};

/** The sizes in bytes of types whose values don't start with their length. */
export const fixedSizes: Partial<Record<string, number>> = { SmallMoney: 4, Money: 8, SmallDateTime: 4, DateTime: 8, Real: 4 };
