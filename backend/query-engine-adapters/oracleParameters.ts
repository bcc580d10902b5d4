// The server keeps each statement text that it has seen in a pool that all users share. Thousands of texts that differ only in their values
// would push out the statements of others, and each one would have to be compiled.
import type { Statement } from "../sessions/engineSession.ts";
import type { OracleValue } from "./oraclePort.ts";

/** A format with a fraction requires one in the value. */
export const withFraction = (text: string): string =>
    text.replace(/(:\d\d)(\.\d+)? ?(?=$|[-+]\d\d:?\d\d$)/, (_, seconds, fraction = ".0") => `${seconds}${fraction}`);

const literal = String.raw`'[^']*(?:''[^']*)*'`;
const lineBreak = String.raw` \|\| chr\(1[03]\)\s\|\| `;
/** Quoted names, bytes, texts and times, whole words, numbers with an exponent, and others. */
const parts = new RegExp(
    String.raw`"[^"]*"|HEXTORAW\('(?<bytes>[\da-f]*)'\)|(?:(?<time>date|timestamp) )?(?<text>${literal}(?:${lineBreak}${literal})*)|[a-z_$#][\w$#]*|[\d.]+e[-+]?\d+|(?<number>\d+(?:\.\d+)?|\.\d+)(?![\w.])`,
    "gi",
);

/** Digits that a JavaScript number keeps, and that the driver can send. */
const exactDigits = 15;
const mostDigits = 38;

function timeParameter(kind: string, text: string): { format: string; value: string } | undefined {
    const [isTime, zone] = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(?:\.\d+)?( ?[-+]\d\d:\d\d)?$/.exec(text) ?? [];
    if (kind === "date") {
        return { format: "TO_DATE(?, 'YYYY-MM-DD')", value: text };
    }
    return isTime === undefined
        ? undefined
        : {
              format: zone ? "TO_TIMESTAMP_TZ(?, 'YYYY-MM-DD HH24:MI:SS.FFTZH:TZM')" : "TO_TIMESTAMP(?, 'YYYY-MM-DD HH24:MI:SS.FF')",
              value: withFraction(text),
          };
}

/** Sends the bytes in a statement as further parameters. */
export function withByteParameters({ text, parameters = [] }: Statement): Statement {
    const all = [...parameters];
    return { text: text.replaceAll(/HEXTORAW\('([\da-f]+)'\)/g, (_, digits: string) => `HEXTORAW(:${all.push(digits)})`), parameters: all };
}

/** Replaces the values in a statement that was written by `valueSql` with parameters. */
export function withParameters(sql: string): { text: string; values: OracleValue[] } {
    const values: OracleValue[] = [];
    const place = (value: OracleValue): string => `:${values.push(value)}`;
    const text = sql.replaceAll(parts, (written: string, ...more: unknown[]) => {
        const { bytes, time, text: quoted, number } = more.at(-1) as Partial<Record<string, string>>;
        if (bytes !== undefined) {
            return place(Buffer.from(bytes, "hex"));
        }
        if (number !== undefined) {
            const isWhole = !number.includes(".");
            return number.length > (isWhole ? mostDigits : exactDigits) ? written : place(isWhole ? BigInt(number) : Number(number));
        }
        if (quoted === undefined) {
            return written;
        }
        const value = quoted
            .slice(1, -1)
            .replaceAll(/''|' \|\| chr\((1[03])\)\s\|\| '/g, (_, code?: string) => (code ? String.fromCharCode(Number(code)) : "'"));
        if (time === undefined) {
            return place(value);
        }
        const parameter = timeParameter(time.toLowerCase(), value);
        return parameter ? parameter.format.replace("?", place(parameter.value)) : written;
    });
    return { text, values };
}
