// Pages continue after the last values of the previous page instead of counting rows. The form of the condition matters: PostgreSQL reads
// the table from the beginning if the condition starts with OR, and MariaDB does so if it compares entire rows.
import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { columnValue } from "./columnValue.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { filterSql } from "./filterSql.ts";
import type { KnownTable } from "./openedTable.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";
import type { ExplorerColumn, PageEnd, TableShape } from "./requests.ts";
import { ShownColumns } from "./shownColumns.ts";
import type { Placing, QueryParts, StatementValues, TableExplorerProvider, ValueColumn } from "./tableExplorerProvider.ts";

/** A column or key column that the rows are sorted by. */
interface Term {
    column: ExplorerColumn;
    name: string;
    placing: Placing;
    descending: boolean;
}

export interface PageQueries {
    /** How the first values of each row are read. The values after them mark the end of the page. */
    columns: ShownColumns;
    /**
     * The number of values that mark the end of the page. In SQLite, the same number of storage classes follows. Without a key there are
     * none.
     */
    places: number;
    /** Executed one after the other until the page is full. */
    statements: ((rows: number) => Statement)[];
}

export class TableQueries {
    private readonly engine: EngineId;
    private readonly provider: TableExplorerProvider;
    private readonly shape: TableShape;
    private readonly path: string;

    public constructor({ engine, place, shape }: KnownTable) {
        this.engine = engine;
        this.provider = explorerProviders[engine];
        this.shape = shape;
        this.path = pathInSql(engine, place.schema, place.name);
    }

    public page(query: TableQuery, after: PageEnd | undefined): PageQueries {
        const terms = this.termsOf(query);
        const key = this.shape.key.map((column) => this.shape.columns[column]!);
        const columns = new ShownColumns(this.engine, this.shape.columns, key.length > 0 ? key : undefined);
        const places = key.length > 0 ? terms : [];
        const { uncut = (name) => name } = this.provider;
        const select = [
            ...columns.select,
            ...places.map(({ placing }) => uncut(placing.value)),
            ...(this.engine === "sqlite" ? places.map(({ name }) => `typeof(${name})`) : []),
        ]
            // Oracle refuses two columns with the same name in a subquery, and SQL Server can't sort by either of them.
            .map((value, at) => (this.engine === "oracle" || this.engine === "mssql" ? `${value} AS "pelquin ${at + 1}"` : value))
            .join(", ");
        const stretches = after ? this.stretchesBehind(terms, after) : [{ order: terms, where: undefined }];
        return {
            columns,
            places: places.length,
            statements: stretches.map(({ order, where }) => (rows) => {
                const values: StatementValues = { parameters: [] };
                const parts = this.partsOf(query, values, order, where?.(values));
                const text = this.provider.first({ ...parts, select }, rows);
                return { text: this.provider.byWholeKeys?.(text, key) ?? text, ...values };
            }),
        };
    }

    public all(query: TableQuery): Statement {
        const values: StatementValues = { parameters: [] };
        const { select, from, where, order } = this.partsOf(query, values, this.termsOf(query));
        const text = `SELECT ${select} FROM ${from}${where ? ` WHERE ${where}` : ""}${order ? ` ORDER BY ${order}` : ""}`;
        return { text, ...(values.parameters.length > 0 && values) };
    }

    public count(query: TableQuery): Statement {
        const values: StatementValues = { parameters: [] };
        const { from, where } = this.partsOf(query, values, []);
        // In SQL Server, COUNT fails for more than 2,147,483,647 rows.
        const counted = this.engine === "mssql" ? "COUNT_BIG" : "COUNT";
        return { text: `SELECT ${counted}(*) FROM ${from}${where ? ` WHERE ${where}` : ""}`, ...values };
    }

    private partsOf(query: TableQuery, values: StatementValues, order: readonly Term[], behind?: string): QueryParts {
        const { engine, provider, shape } = this;
        const filters = query.filters.map((filter) => {
            const column = shape.columns.find(({ name }) => name === filter.column);
            if (!column) {
                throw new Error(`The column ${filter.column} no longer exists. Remove its filter.`);
            }
            return filterSql(provider, nameInSql(engine, column.name), column, filter, values);
        });
        // The line break keeps a comment at the end of the condition from hiding the closing parenthesis.
        const own = query.where?.trim() ? [`(${query.where}\n)`] : [];
        return {
            select: shape.columns.map(({ name }) => nameInSql(engine, name)).join(", "),
            from: this.path,
            where: [...filters, ...own, ...(behind === undefined ? [] : [behind])].join(" AND "),
            order: order.map(({ placing, descending }) => `${placing.name}${descending ? " DESC" : ""}`).join(", "),
        };
    }

    /**
     * The key follows the requested order, so that each row has a unique position. It has the same direction, so that an index can be used.
     */
    private termsOf({ order }: TableQuery): Term[] {
        const { columns, key } = this.shape;
        const wanted = order.flatMap(({ column, descending = false }) => {
            const found = columns.find(({ name }) => name === column);
            return found ? [{ column: found, descending }] : [];
        });
        const descending = wanted.at(-1)?.descending ?? false;
        const rest = key.map((number) => columns[number]!).filter((column) => !wanted.some((term) => term.column === column));
        return [...wanted, ...[...rest, ...this.lastColumn()].map((column) => ({ column, descending }))].map((term) => {
            const { column } = term;
            const name = nameInSql(this.engine, column.name);
            const placing = this.provider.placing?.(name, column);
            // A key's index covers complete values, and only the complete value distinguishes a row from the next one.
            const isUsable = placing && !(placing.isPart && key.includes(columns.indexOf(column)));
            return { ...term, name, placing: isUsable ? placing : { name, column, value: name } };
        });
    }

    /**
     * SQLite allows any number of NULLs in most keys. In that case rows are also sorted by their row id, under whichever of its names isn't
     * used by a column.
     */
    private lastColumn(): ExplorerColumn[] {
        const { columns, key } = this.shape;
        const name = ["rowid", "oid", "_rowid_"].find((other) => !columns.some((column) => column.name.toLowerCase() === other));
        const mayBeNull = this.engine === "sqlite" && key.some((column) => columns[column]!.nullable);
        return mayBeNull && name !== undefined
            ? [{ name, type: "INTEGER", kind: "number", nullable: false, hasDefault: true, isIndexed: true }]
            : [];
    }

    /** Rows with NULL are read by a separate query. If both were combined into one condition, no index could be used. */
    private stretchesBehind(terms: Term[], after: PageEnd): { order: Term[]; where: (values: StatementValues) => string }[] {
        const [{ name, placing, descending, column }] = terms as [Term];
        const nullsFirst = this.provider.nullsFirst !== descending;
        const nullOrder = this.provider.dropsNullOrder ? terms.slice(1) : terms;
        if (after.values[0] === null) {
            return [
                { order: nullOrder, where: (values) => `${name} IS NULL AND ${this.behind(terms, after, 1, values)}` },
                ...(nullsFirst ? [{ order: terms, where: () => `${name} IS NOT NULL` }] : []),
            ];
        }
        return [
            {
                order: terms,
                where: (values) => {
                    const near = placing.near?.(after.values[0]!, descending);
                    const behind = this.behind(
                        [{ ...terms[0]!, column: { ...column, nullable: false } }, ...terms.slice(1)],
                        after,
                        0,
                        values,
                    );
                    return near === undefined ? behind : `${near} AND ${behind}`;
                },
            },
            ...(column.nullable && !nullsFirst ? [{ order: nullOrder, where: () => `${name} IS NULL` }] : []),
        ];
    }

    /** Writes the condition for rows that follow the end of the page, given that all terms before `at` are equal. */
    private behind(terms: readonly Term[], after: PageEnd, at: number, values: StatementValues): string {
        const term = terms[at];
        if (!term) {
            return "1 = 0";
        }
        const { column, name, placing, descending } = term;
        const compared = placing.compared ?? placing.name;
        const value = after.values[at] ?? null;
        const nullsFirst = this.provider.nullsFirst !== descending;
        const isLast = at === terms.length - 1;
        const sign = descending ? "<" : ">";
        const typed: ValueColumn = { ...placing.column, ...(after.storage && { storage: after.storage[at] }) };
        const write = (): string => this.provider.value(typed, columnValue(typed, value!), values);
        if (value === null) {
            const same = `(${name} IS NULL AND ${this.behind(terms, after, at + 1, values)})`;
            return nullsFirst ? `(${name} IS NOT NULL OR ${same})` : same;
        }
        if (isLast) {
            const later = `${compared} ${sign} ${write()}`;
            return column.nullable && !nullsFirst ? `(${later} OR ${name} IS NULL)` : later;
        }
        const inOrder = `${compared} ${sign}= ${write()} AND (${compared} ${sign} ${write()} OR ${this.behind(terms, after, at + 1, values)})`;
        return column.nullable && !nullsFirst ? `(${inOrder} OR ${name} IS NULL)` : `(${inOrder})`;
    }
}
