import type { Word } from "../reader/index.ts";

export interface Column {
    name: string;
    type?: string;
    /** With its quotes, if the script has some. */
    written?: string;
}

/** A source of a query: a table, a view, a function or another query, by its name in that query. */
export interface Source {
    /** The alias, or the last part of the table's own name. */
    name: string;
    /** The name as written in the script, with its quotes. */
    written?: string;
    /** The parts of the table's own name. Undefined for a query in parentheses. */
    table?: readonly string[];
    /** The columns, if the text itself shows them. */
    columns?: readonly Column[];
}

const setOf = (list: string): Set<string> => new Set(list.trim().split(/\s+/));

/** These are followed by something that a query reads or changes. */
const beforeSource = setOf("FROM JOIN UPDATE INTO USING APPLY STRAIGHT_JOIN");
/** These may come between one of those words and the source. */
const besideSource = setOf("LATERAL ONLY INTO TABLE IGNORE LOW_PRIORITY TOP");
/** None of these can be an alias. */
const noAlias = setOf(`
    AND AS BEGIN CONNECT CROSS DECLARE DEFAULT DELETE ELSE END EXCEPT EXEC EXECUTE FETCH FOR FORCE FROM FULL GO GROUP HAVING IF IGNORE
    INNER INSERT INTERSECT INTO JOIN LATERAL LEFT LIMIT LOOP MINUS MODEL NATURAL OFFSET ON OPTION OR ORDER OUTER OUTPUT PARTITION PIVOT
    QUALIFY RETURN RETURNING RIGHT SELECT SET START STRAIGHT_JOIN TABLESAMPLE THEN UNION UNPIVOT UPDATE USE USING VALUES WHEN WHERE WHILE
    WINDOW WITH`);
/** In ALTER TABLE, one of the table's columns follows. */
const changesColumn = /(?:^| )(?:AFTER|CHANGE|MODIFY|(?:ALTER|CHANGE|DROP|MODIFY|RENAME) COLUMN(?: IF EXISTS)?)$/;
const setOperators = setOf("UNION EXCEPT INTERSECT MINUS");
const endsSources = setOf("WHERE SET GROUP ORDER HAVING VALUES SELECT LIMIT");
const endsColumns = setOf("FROM INTO UNION EXCEPT INTERSECT MINUS WHERE");
const beginsQuery = setOf("SELECT WITH VALUES (");
/** These start parts of a table definition that aren't columns. */
const noColumn = setOf("CHECK CONSTRAINT EXCLUDE FOREIGN FULLTEXT INDEX KEY LIKE PERIOD PRIMARY SPATIAL UNIQUE");

/** A type may follow these. */
const beforeType = /^(?:CONSTANT|IN|NOCOPY|OF|OUT|RETURN)$/;

/** These may follow a column in place of its type. */
const noType = /^(?:AS|CHECK|COLLATE|CONSTRAINT|DEFAULT|GENERATED|NOT|NULL|PRIMARY|REFERENCES|UNIQUE)$/;

/** In levels of parentheses. Names further out are hardly needed. */
const mostLevels = 40;

/** Finds the names in a statement by its words, without any grammar. */
export class QueryNames {
    private readonly text: string;
    private readonly words: readonly Word[];
    /** For each word, the opening parenthesis around it, or -1. */
    private readonly outer: number[] = [];
    /** The closing parenthesis for each opening one. */
    private readonly closing = new Map<number, number>();

    public constructor(text: string, words: readonly Word[]) {
        this.text = text;
        this.words = words;
        const open: number[] = [];
        for (const [index, { key, kind }] of words.entries()) {
            const isSign = kind === "sign";
            if (isSign && key === ")" && open.length > 0) {
                this.closing.set(open.pop()!, index);
            }
            this.outer.push(open.at(-1) ?? -1);
            if (isSign && key === "(") {
                open.push(index);
            }
        }
    }

    private key(index: number): string {
        return this.words[index]?.key ?? "";
    }

    private isName(index: number): boolean {
        const word = this.words[index];
        return word?.kind === "name" || (word?.kind === "word" && !/^\d/.test(word.key));
    }

    private writtenAt(index: number): string {
        const { start, end } = this.words[index]!;
        return this.text.slice(start, end);
    }

    private columnAt(index: number): Column {
        return { name: this.nameAt(index), ...(this.words[index]!.kind === "name" && { written: this.writtenAt(index) }) };
    }

    private nameAt(index: number): string {
        const { start, end, kind } = this.words[index]!;
        return kind === "name" ? this.text.slice(start + 1, end - 1) : this.text.slice(start, end);
    }

    private endOf(bracket: number): number {
        return this.closing.get(bracket) ?? this.words.length;
    }

    /** Returns the sources that are available at a position: those of the innermost query first, then those of the queries around it. */
    public sourcesAt(offset: number): Source[][] {
        const found: Source[][] = [];
        let levels = 0;
        let index = this.words.findLastIndex(({ start }) => start < offset);
        let bracket = this.key(index) === "(" ? index : (this.outer[index] ?? -1);
        for (;;) {
            const sources = this.sourcesOf(Math.max(index, bracket + 1), bracket);
            if (sources.length > 0) {
                found.push(sources);
            }
            levels++;
            if (bracket < 0 || levels === mostLevels) {
                return found;
            }
            index = bracket;
            bracket = this.outer[bracket]!;
        }
    }

    /** Returns the sources of the query around a word. A set operator separates two queries. */
    private sourcesOf(index: number, bracket: number): Source[] {
        const parts = (at: number): boolean => this.outer[at] === bracket && setOperators.has(this.key(at));
        let from = index;
        while (from > bracket + 1 && !parts(from)) {
            from--;
        }
        const end = bracket < 0 ? this.words.length : this.endOf(bracket);
        let to = index + 1;
        while (to < end && !parts(to)) {
            to++;
        }
        return this.sourcesBetween(from, to, bracket);
    }

    private sourcesBetween(from: number, to: number, bracket: number): Source[] {
        const found: Source[] = [];
        let isListed = false;
        for (let index = from; index < to; index++) {
            const key = this.key(index);
            // `FROM (a JOIN b ON ...)`: such parentheses don't contain a separate query.
            const isOurs = this.outer[index] === bracket || (isListed && this.isJoin(this.outer[index]!));
            if (!isOurs) {
                continue;
            }
            // SQL Server and MySQL need no FROM or INTO.
            const changes = /^(?:DELETE|INSERT|MERGE)$/.test(key) && this.isName(index + 1) && !/^(?:FROM|INTO)$/.test(this.key(index + 1));
            const isSource = beforeSource.has(key) && !(key === "FROM" && this.key(index - 1) === "DISTINCT");
            if (isSource || changes || (key === "," && isListed)) {
                index = this.readSource(index + 1, found);
                isListed = !changes;
            } else if (endsSources.has(key)) {
                isListed = false;
            }
        }
        return found;
    }

    private isJoin(bracket: number): boolean {
        return bracket >= 0 && !beginsQuery.has(this.key(bracket + 1)) && /^(?:FROM|JOIN|,|\()$/.test(this.key(bracket - 1));
    }

    /** Reads `schema.table AS alias`, `(SELECT ...) alias` or `f(x) alias`. Returns the last word that belongs to it. */
    private readSource(start: number, found: Source[]): number {
        let index = start;
        while (besideSource.has(this.key(index))) {
            index++;
        }
        if (this.key(index) === "(") {
            if (!beginsQuery.has(this.key(index + 1))) {
                // USING (a, b) joins by columns.
                return this.key(start - 1) === "USING" ? start - 1 : this.readSource(index + 1, found);
            }
            const end = this.endOf(index);
            return this.readAlias(end, { name: "", columns: this.outputOf(index) }, found);
        }
        if (!this.isName(index) || noAlias.has(this.key(index))) {
            return start - 1;
        }
        const table = [this.nameAt(index)];
        while (this.key(index + 1) === ".") {
            // In SQL Server, shop..orders uses the user's default schema.
            index += this.key(index + 2) === "." ? 3 : 2;
            if (!this.isName(index)) {
                return index - 1;
            }
            table.push(this.nameAt(index));
        }
        // The columns of INSERT INTO t (a, b), or the arguments of a function.
        const last = this.key(index + 1) === "(" && !/^(?:INSERT|INTO)$/.test(this.key(start - 1)) ? this.endOf(index + 1) : index;
        return this.readAlias(last, { name: table.at(-1)!, written: this.writtenAt(index), table }, found);
    }

    /** After a query or a function, the alias may also name the columns: `(VALUES (1, 2)) AS v (a, b)`. */
    private readAlias(last: number, source: Source, found: Source[]): number {
        const behind = this.key(last + 1) === "WITH" ? this.pastWith(last) : last;
        const at = this.key(behind + 1) === "AS" ? behind + 2 : behind + 1;
        const hasAlias = this.isName(at) && !noAlias.has(this.key(at));
        if (hasAlias || source.name) {
            const namesColumns = hasAlias && this.key(last) === ")" && this.key(at + 1) === "(";
            const columns = namesColumns && { columns: this.definedColumns(at + 1) };
            found.push(hasAlias ? { ...source, name: this.nameAt(at), written: this.writtenAt(at), ...columns } : source);
        }
        return hasAlias ? at : last;
    }

    /** `f(x) WITH ORDINALITY AS y`, `MERGE t WITH (HOLDLOCK) AS y`. In other statements, hints come after the alias. */
    private pastWith(last: number): number {
        const end = this.key(last + 2) === "(" ? this.endOf(last + 2) : last + 2;
        return this.key(last + 2) === "ORDINALITY" || this.key(end + 1) === "AS" ? end : last;
    }

    /** Returns the column names of the query in a parenthesis: the last name in each column. */
    private outputOf(bracket: number): Column[] {
        return this.outputBetween(bracket + 1, this.endOf(bracket), bracket);
    }

    /** Returns the names that the query around a position gives to its results: `SELECT a + b AS total`. After UNION, only results count. */
    public resultsAt(offset: number): Column[] {
        const last = this.words.findLastIndex(({ start }) => start < offset);
        const bracket = this.key(last) === "(" ? last : (this.outer[last] ?? -1);
        if (this.words.some(({ key }, index) => index < last && this.outer[index] === bracket && setOperators.has(key))) {
            return this.outputBetween(bracket + 1, last, bracket);
        }
        return this.outputBetween(bracket + 1, last, bracket, (index) => !/^(?:ALL|DISTINCT|SELECT|[.,])$/.test(this.key(index - 1)));
    }

    /** Whether a position is in the results, the HAVING or the order of a query with groups, and not in the arguments of a function. */
    public isGroupedAt(offset: number): boolean {
        const last = this.words.findLastIndex(({ start }) => start < offset);
        const bracket = this.key(last) === "(" ? last : (this.outer[last] ?? -1);
        const own = [...this.words.keys()].filter((index) => this.outer[index] === bracket);
        const select = own.findLast((index) => index <= last && this.key(index) === "SELECT") ?? Infinity;
        const clause = own.findLast((index) => index <= last && /^(?:SELECT|FROM|WHERE|GROUP|HAVING|ORDER)$/.test(this.key(index)));
        const next = own.find((index) => index > last && (this.key(index) === "SELECT" || setOperators.has(this.key(index)))) ?? Infinity;
        const isGroup = (index: number): boolean => select < index && index < next && this.key(index) === "GROUP";
        return own.some(isGroup) && /^(?:SELECT|HAVING|ORDER)$/.test(this.key(clause ?? -1));
    }

    private outputBetween(start: number, end: number, bracket: number, isWanted: (index: number) => boolean = () => true): Column[] {
        let index = start;
        while (index < end && !(this.outer[index] === bracket && this.key(index) === "SELECT")) {
            index++;
        }
        const columns: Column[] = [];
        for (index++; index < end && !endsColumns.has(this.key(index)); index++) {
            const isLast = index + 1 >= end || this.key(index + 1) === "," || endsColumns.has(this.key(index + 1));
            if (this.outer[index] === bracket && isLast && this.isName(index) && this.key(index) !== "END" && isWanted(index)) {
                columns.push(this.columnAt(index));
            }
            if (this.key(index) === "(") {
                index = this.endOf(index) - 1;
            }
        }
        return columns;
    }

    /** Returns the rows of loops in routines: `FOR r IN (SELECT ...)`, or `FOR r IN c` for a cursor. */
    public loopRows(): Source[] {
        const found: Source[] = [];
        for (let index = 0; index < this.words.length; index++) {
            if (this.key(index) === "FOR" && this.isName(index + 1) && this.key(index + 2) === "IN") {
                const first = index + 3;
                const isCursor = this.key(first) !== "SELECT" && /^[(.]$|^LOOP$/.test(this.key(first + 1));
                const query = isCursor
                    ? this.words.findIndex((_, at) => this.key(at - 1) === "CURSOR" && this.key(at) === this.key(first))
                    : first;
                const isInBracket = this.key(query) === "(";
                const columns = isInBracket
                    ? this.outputOf(query)
                    : query < 0
                      ? []
                      : this.outputBetween(query, this.words.length, this.outer[query] ?? -1);
                found.push(...(columns.length > 0 ? [{ name: this.nameAt(index + 1), columns }] : []));
            }
        }
        return found;
    }

    /** Returns the table of a trigger, or else the one that the last statement before a position changes. */
    public changedAt(offset: number): Source | undefined {
        const trigger = this.words.findIndex(
            ({ key }, index) => key === "TRIGGER" && /^(?:CREATE|ALTER|REPLACE|(?:NON)?EDITIONABLE)$/.test(this.key(index - 1)),
        );
        // Ignores the UPDATE in ON CONFLICT DO UPDATE, ON DUPLICATE KEY UPDATE and WHEN MATCHED THEN UPDATE.
        const change = this.words.findLastIndex(
            ({ start }, index) =>
                start < offset
                && /^(?:DELETE|INSERT|MERGE|UPDATE)$/.test(this.key(index))
                && !/^(?:DO|FOR|KEY|THEN)$/.test(this.key(index - 1)),
        );
        let at = trigger < 0 ? change + 1 : this.words.findIndex((_, index) => index > trigger && this.key(index) === "ON") + 1;
        while (/^(?:FROM|INTO|ONLY)$/.test(this.key(at))) {
            at++;
        }
        const found: Source[] = [];
        if (at > 0) {
            this.readSource(at, found);
        }
        return found[0];
    }

    /** Returns the changed table if only its columns fit a position: `INSERT INTO t (a, `, `UPDATE t SET a = 1, `. */
    public filledAt(offset: number): Source | undefined {
        const last = this.words.findLastIndex(({ start }) => start < offset);
        const bracket = this.key(last) === "(" ? last : (this.outer[last] ?? -1);
        let name = bracket - 1;
        while (this.key(name - 1) === ".") {
            name -= 2;
        }
        if (bracket > 0 && /^(?:INSERT|INTO)$/.test(this.key(name - 1))) {
            return this.tableAt(name);
        }
        const clause = this.words.findLastIndex(
            ({ key }, index) => index <= last && this.outer[index] === this.outer[last] && /^(?:FROM|SELECT|SET|WHERE)$/.test(key),
        );
        const isSet = this.key(clause) === "SET" && /^(?:SET|,)$/.test(this.key(last));
        const isUpdate = isSet && this.words.slice(0, clause).some(({ key }) => key === "UPDATE");
        return isUpdate || (bracket > 0 && this.key(bracket - 1) === "INSERT") ? this.changedAt(offset) : undefined;
    }

    /** Returns the table whose columns a definition names at a position: `INDEX i ON t (`, `REFERENCES t (`, `ALTER TABLE t DROP COLUMN `. */
    public definedAt(offset: number): Source | undefined {
        const last = this.words.findLastIndex(({ start }) => start < offset);
        const bracket = this.key(last) === "(" ? last : (this.outer[last] ?? -1);
        let name = this.key(bracket - 2) === "USING" ? bracket - 3 : bracket - 1;
        while (this.key(name - 1) === ".") {
            name -= 2;
        }
        if (bracket > 0 && this.key(name - 1) === "REFERENCES") {
            return this.tableAt(name);
        }
        const on = this.words.findIndex(({ key }) => key === "ON");
        const head = this.key(0) === "CREATE" ? this.words.slice(0, Math.max(0, on)).map(({ key }) => key) : [];
        const isFilter = this.words.slice(on, last + 1).some(({ key }) => key === "WHERE");
        const isIndexed = head.includes("INDEX") && on < last && (isFilter || (bracket > on && this.key(bracket - 1) !== "WITH"));
        // `BEFORE UPDATE OF a, b ON t`
        const isWatched = head.includes("TRIGGER") && last < on && head.slice(0, last + 1).includes("OF");
        if (isIndexed || isWatched) {
            return this.tableAt(on + 1);
        }
        const start = this.words.findIndex(({ key }, index) => key === "TABLE" && /^(?:ALTER|CREATE)$/.test(this.key(index - 1))) + 1;
        const behind = this.words.slice(Math.max(0, last - 3), last + 1).map(({ key }) => key);
        const isKey = bracket > 1 && [bracket - 1, bracket - 2].some((index) => /^(?:CHECK|INDEX|KEY|UNIQUE)$/.test(this.key(index)));
        const isChanged = this.key(start - 2) === "ALTER" && changesColumn.test(behind.join(" "));
        if (start === 0 || !(isKey || isChanged)) {
            return undefined;
        }
        const beside = this.words.findIndex(({ key }, index) => index >= start && !/^(?:EXISTS|IF|NOT|ONLY)$/.test(key));
        return beside < 0 ? undefined : this.tableAt(beside);
    }

    /** Returns the table before a dot in `COMMENT ON COLUMN t.`, `OWNED BY t.` and, if a type may name a column, `DECLARE a t.`. */
    public describedAt(offset: number, isKeyword?: (key: string) => boolean): Source | undefined {
        const last = this.words.findLastIndex(({ start }) => start < offset) - 1;
        let first = last;
        while (this.key(first - 1) === ".") {
            first -= 2;
        }
        const before = this.key(first - 1);
        const isType = isKeyword && (beforeType.test(before) || (this.isName(first - 1) && !isKeyword(before)));
        const isDescribed = isType || /^(?:ON COLUMN|OWNED BY)$/.test(`${this.key(first - 2)} ${before}`);
        const table = isDescribed
            ? this.words.slice(first, last + 1).flatMap((_, at) => (at % 2 === 0 ? this.nameAt(first + at) : []))
            : [];
        return table.length > 0 ? { name: table.at(-1)!, table } : undefined;
    }

    /** Returns a table by its name in a definition, where it has no alias. */
    private tableAt(start: number): Source | undefined {
        const table: string[] = [];
        let index = start;
        for (; this.isName(index); index += 2) {
            table.push(this.nameAt(index));
            if (this.key(index + 1) !== ".") {
                return { name: table.at(-1)!, written: this.writtenAt(index), table };
            }
        }
        return undefined;
    }

    /** Returns the common table expressions. */
    public withQueries(): Source[] {
        const found: Source[] = [];
        for (let index = 0; index < this.words.length; index++) {
            const hasList = this.key(index + 1) === "(";
            const as = hasList ? this.endOf(index + 1) + 1 : index + 1;
            if (!this.isName(index) || !/^(?:WITH|RECURSIVE|,)$/.test(this.key(index - 1)) || this.key(as) !== "AS") {
                continue;
            }
            let open = as + 1;
            while (/^(?:NOT|MATERIALIZED)$/.test(this.key(open))) {
                open++;
            }
            if (this.key(open) === "(") {
                found.push({ name: this.nameAt(index), columns: hasList ? this.listed(index + 1) : this.outputOf(open) });
            }
        }
        return found;
    }

    /** Returns the names in a parenthesis. */
    private listed(bracket: number): Column[] {
        const columns: Column[] = [];
        for (let index = bracket + 1; index < this.endOf(bracket); index++) {
            if (this.isName(index)) {
                columns.push(this.columnAt(index));
            }
        }
        return columns;
    }

    /** Returns the tables and views that the statement creates, with their columns: `CREATE TABLE t (...)`, `DECLARE @t TABLE (...)`. */
    public createdTables(): Source[] {
        const found: Source[] = [];
        for (let index = 0; index < this.words.length; index++) {
            if (!/^(?:TABLE|VIEW)$/.test(this.key(index))) {
                continue;
            }
            if (this.key(index + 1) === "(") {
                const name = index - (this.key(index - 1) === "AS" ? 2 : 1);
                if (this.key(name).startsWith("@")) {
                    found.push({ name: this.nameAt(name), columns: this.definedColumns(index + 1) });
                }
            } else if (this.words.slice(Math.max(0, index - 6), index).some(({ key }) => key === "CREATE")) {
                found.push(...this.createdAt(index));
            }
        }
        return found;
    }

    /** Returns the object that a CREATE makes. `index` is the position of its TABLE or VIEW. */
    private createdAt(index: number): Source[] {
        let name = index + 1;
        while (/^(?:IF|NOT|EXISTS)$/.test(this.key(name))) {
            name += 1;
        }
        const table: string[] = [];
        while (this.key(name + 1) === "." && this.isName(name + 2)) {
            table.push(this.nameAt(name));
            name += 2;
        }
        if (!this.isName(name)) {
            return [];
        }
        const made = { name: this.nameAt(name), ...(table.length > 0 && { table: [...table, this.nameAt(name)] }) };
        const isList = this.key(name + 1) === "(" && !/^(?:LIKE|SELECT|WITH)$/.test(this.key(name + 2));
        if (isList) {
            const columns = this.key(index) === "VIEW" ? this.listed(name + 1) : this.definedColumns(name + 1);
            return [{ ...made, columns }];
        }
        const bracket = this.outer[index]!;
        const end = this.words.findIndex(({ key }, at) => at > name && key === ";" && this.outer[at] === bracket);
        const as = this.words.findIndex(({ key }, at) => at > name && key === "AS" && this.outer[at] === bracket);
        const last = end < 0 ? this.words.length : end;
        const columns = as > 0 && as < last ? this.outputBetween(as + 1, last, this.key(as + 1) === "(" ? as + 1 : bracket) : [];
        return [{ ...made, ...(columns.length > 0 && { columns }) }];
    }

    private definedColumns(bracket: number): Column[] {
        const columns: Column[] = [];
        for (let index = bracket + 1; index < this.endOf(bracket); index++) {
            const isFirst = index === bracket + 1 || (this.outer[index] === bracket && this.key(index - 1) === ",");
            if (isFirst && this.isName(index) && !noColumn.has(this.key(index))) {
                const type = this.typeAt(index + 1);
                columns.push({ ...this.columnAt(index), ...(type && { type }) });
            }
        }
        return columns;
    }

    /** Returns the type that starts at a word, including its parentheses: `decimal(9, 2)`. */
    public typeAt(index: number): string {
        if (!this.isName(index) || noType.test(this.key(index))) {
            return "";
        }
        let last = index;
        while (/^[.%]$/.test(this.key(last + 1)) && this.isName(last + 2)) {
            last += 2;
        }
        const end = this.key(last + 1) === "(" ? this.endOf(last + 1) : last;
        return this.text.slice(this.words[index]!.start, this.words[Math.min(end, last + 6, this.words.length - 1)]!.end);
    }
}

/** Returns what `x.` refers to at a position. The nearest query with that name decides. */
export function sourceNamed(sources: readonly Source[][], name: string): Source | undefined {
    const isNamed = (one: string | undefined): boolean => one?.toUpperCase() === name.toUpperCase();
    for (const own of sources) {
        const named = own.filter((source) => isNamed(source.name));
        // `UPDATE x SET ... FROM dbo.t AS x`: the second x has more information.
        const found = named.find(({ table }) => !table || !isNamed(table.at(-1)) || table.length > 1) ?? named[0];
        if (found) {
            return found;
        }
    }
    return sources.flat().find(({ table }) => isNamed(table?.at(-1)));
}
