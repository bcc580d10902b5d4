// How texts become values of SQL Server's columns. The server converts them, because only the server does so without rounding.
import { catalogQuery } from "../../catalogQuery.ts";
import { mssqlColumnsView } from "../../mssqlQueries.ts";

export const columnFacts = catalogQuery(
    "name type length precision scale collation isIdentity isGiven isInMemory",
    `SELECT c.name, COALESCE(b.name, t.name), c.max_length, c.precision, c.scale, c.collation_name, c.is_identity,
        CASE WHEN c.is_computed = 1 OR c.newer_generated_always_type > 0 OR t.name = N'timestamp' THEN 0 ELSE 1 END,
        OBJECTPROPERTY(c.object_id, 'TableIsMemoryOptimized')
    FROM ${mssqlColumnsView} AS c LEFT JOIN sys.types AS t ON t.user_type_id = c.user_type_id
    LEFT JOIN sys.types AS b ON b.user_type_id = c.system_type_id AND COALESCE(t.name, N'') <> N'vector'
    WHERE c.object_id = OBJECT_ID(@p1)`,
);
type ColumnFacts = Record<(typeof columnFacts.columns)[number], string>;

/** A condition that is true for texts that don't fit the column. */
interface Problem {
    condition: string;
    why: string;
}

interface Conversion {
    value: string;
    problems: Problem[];
}

/** A plain conversion to a text type would cut the text and replace characters without an error. */
function textConversion(text: string, { type, length, collation }: ColumnFacts): Conversion {
    const bytes = type === "text" || type === "ntext" ? -1 : Number(length);
    const isWide = type.startsWith("n");
    const stored = isWide ? text : `CONVERT(varchar(max), ${text} COLLATE ${collation})`;
    const problems: Problem[] = [];
    if (!isWide) {
        const condition = `CONVERT(nvarchar(max), ${stored}) COLLATE Latin1_General_BIN2 <> ${text} COLLATE Latin1_General_BIN2`;
        problems.push({ condition, why: "Has characters that the column can't store" });
    }
    if (bytes > 0) {
        problems.push({ condition: `DATALENGTH(${stored}) > ${bytes}`, why: `Longer than ${isWide ? bytes / 2 : bytes} characters` });
    }
    return { value: text, problems };
}

/** The server may also convert the texts of rows that are left out, so the conversion must not fail. */
function converted(text: string, type: string): Conversion {
    const value = `TRY_CAST(${text} AS ${type})`;
    return { value, problems: [{ condition: `${text} IS NOT NULL AND ${value} IS NULL`, why: `Not a valid ${type}` }] };
}

/** Returns how the text of an expression becomes a value of the column. */
export function conversionOf(text: string, facts: ColumnFacts): Conversion {
    const { type, precision, scale } = facts;
    switch (type) {
        case "char":
        case "varchar":
        case "text":
        case "nchar":
        case "nvarchar":
        case "ntext":
            return textConversion(text, facts);
        case "decimal":
        case "numeric":
            return converted(text, `${type}(${precision},${scale})`);
        case "time":
        case "datetime2":
        case "datetimeoffset":
            return converted(text, `${type}(${scale})`);
        case "datetime":
        case "smalldatetime": {
            // These types read at most three decimal places of a second, and some languages would swap the day and the month.
            const { value, problems } = converted(text, "datetime2(7)");
            const exact = converted(value, type);
            return { value: exact.value, problems: [...problems, ...exact.problems] };
        }
        case "binary":
        case "varbinary":
        case "image":
            // Style 2 reads hexadecimal digits, which have been checked. Databases that come from SQL Server 2008 don't know TRY_CONVERT.
            return { value: `CONVERT(varbinary(max), ${text}, 2)`, problems: [] };
        case "xml":
            // The server refuses a text that claims to have another encoding than its own.
            return converted(`REPLACE(${text} COLLATE Latin1_General_CI_AS, N' encoding="utf-8"', N'')`, type);
        case "vector":
            // The column's own size applies.
            return { value: text, problems: [] };
        case "sql_variant":
            return { value: `CONVERT(nvarchar(4000), ${text})`, problems: [] };
        case "geometry":
        case "geography":
        case "hierarchyid":
            // These types parse the text themselves.
            return { value: `CONVERT(${type}, ${text})`, problems: [] };
        default:
            return converted(text, type);
    }
}
