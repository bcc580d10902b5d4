import type { EngineId } from "../engines.ts";
import { ScriptReader, startsOfStatements, statementsAndConditions, wordsIn, type Span, type Word } from "../reader/index.ts";
import { attributesBehind, membersOf } from "./attributes.ts";
import type { ExpectationFinder, Expectations } from "./expectations.ts";
import { fitOf, isAkin, listAround, ofGroups, ofRows, partnerOf, placesOfFunctions, repeatedBehind } from "./fittingFunctions.ts";
import type { Keywords } from "./keywords.ts";
import type { NameKind } from "./nameKinds.ts";
import { beginningOf, codeBefore, lastStatement, longestHead, placeIn, type Place } from "./place.ts";
import {
    beginsValue,
    clause,
    clauseBefore,
    definesTable,
    guessedKinds,
    holdsNoColumns,
    isBehindDeclared,
    isExceptionPlace,
    isInDefinition,
    isInValues,
    isVariablePlace,
    lastHead,
    mayAggregate,
    namesTables,
    sureKinds,
} from "./previousWords.ts";
import { QueryNames, sourceNamed, type Column, type Source } from "./queryNames.ts";
import { types } from "./types.ts";
import { usualFunctions, usualSources } from "./usualFunctions.ts";
import { routineWordsBehind, triggerWords, usualBehind, usualProcedures, usualTables, usualValues } from "./usualWords.ts";
import { variablesIn } from "./variables.ts";
import { aName, aType, type WordOrder } from "./wordOrder.ts";

export interface Offer {
    text: string;
    kind: "column" | "function" | "keyword" | "schema" | "table" | "type" | "value" | "variable";
    /** The text to insert, if it isn't the name itself. */
    written?: string;
    /** The type of a column or a variable, or the source of the column. */
    detail?: string;
    /** The highest score comes first. */
    score: number;
    /** The source of a column. */
    of?: Owner;
    /** The last place that a function may have, however many columns and variables begin with the typed letters. */
    latest?: number;
}

/** A source by its name in the script, and the number of queries between it and the cursor. */
export interface Owner {
    name: string;
    distance: number;
}

/** The suggestions for a position, and which ones only a database can add. */
export interface Completion {
    offers: Offer[];
    /** The kinds of names that fit, and their score. */
    names: { kinds: NameKind[]; score: number };
    /** Tables whose columns would fit, but aren't in the script. */
    columnsOf: { table: readonly string[]; score: number; of?: Owner }[];
    /** Whether the columns may belong to a table that the query only names further on. */
    precedesTables?: boolean;
    /** Words of the script that begin with the typed letters, in upper case. Columns that it already uses come before others. */
    used?: readonly string[];
}

/** The names for the rows that a statement changes. */
const changedRows: Record<EngineId, RegExp> = {
    mssql: /^(?:inserted|deleted)$/i,
    oracle: /^(?:new|old)$/i,
    pgsql: /^(?:excluded|new|old)$/i,
    mysql: /^(?:new|old)$/i,
    sqlite: /^(?:excluded|new|old)$/i,
};

/** Everything that completion needs to know about an engine's SQL. */
export interface Knowledge {
    engine: EngineId;
    keywords: Keywords;
    order: WordOrder;
    /** Undefined if the engine's SQL has no parser. */
    finder?: ExpectationFinder;
}

const nothing: Completion = { offers: [], names: { kinds: [], score: 0 }, columnsOf: [] };

/** In characters: how far away the declaration of a called routine may be. */
const farthestRoutine = 100_000;

const createsTable = /\bcreate\b[^;(]{0,60}\b(?:table|view)\b|@\w+\s+(?:as\s+)?table\s*\(/gi;
/** In characters. */
const longestTable = 10_000;

const qualifier = /([\w@#$\u0080-\uFFFF]+|"[^"\n]+"|\[[^\]\n]+\]|`[^`\n]+`)\s*\.\s*$/;
const leastLikely = 1.5;
/** Higher than the score that any word gets from learned word order. */
const mostLikely = 20;

/** In words. */
const longestDeclaration = 8;

/** In places of each sample. */
const mostPractice = 60;

/** The grammars have only one of several spellings. */
const usualSpelling: Record<string, string[]> = {
    "mssql EXECUTE": ["EXEC"],
    "mysql CHAR": ["CHARACTER"],
    "mysql INT": ["INTEGER"],
    "mysql NOW": ["CURRENT_TIMESTAMP"],
};

const beginsQuery = /^(?:SELECT|INSERT|UPDATE|DELETE|MERGE|WITH)$/;

/** Returns what may follow a text. If the grammar doesn't support all of it, the last query still helps. */
function expectedBehind(finder: ExpectationFinder, code: string, engine: EngineId): Expectations | undefined {
    const whole = finder.behind(code);
    if (!whole.isLost) {
        return whole;
    }
    const words = wordsIn(code, engine);
    const last = engine === "mssql" ? startsOfStatements(words).at(-1) : undefined;
    const statement = last ? finder.behind(code.slice(last)) : whole;
    if (!statement.isLost) {
        return statement;
    }
    const comma = definesTable(words) ? words.findLast(({ key, depth }) => depth === 0 || (depth === 1 && key === ",")) : undefined;
    if (comma?.depth === 1) {
        // The other columns don't matter.
        const column = finder.behind(`CREATE TABLE t (${code.slice(comma.end)}`);
        return column.isLost ? undefined : column;
    }
    let least = Infinity;
    for (const { key, depth, start } of words.toReversed()) {
        least = Math.min(least, depth);
        if (depth <= least && beginsQuery.test(key)) {
            const query = finder.behind(code.slice(start));
            return query.isLost ? undefined : query;
        }
    }
    return undefined;
}

/** What a name in the script refers to. */
export interface Meaning extends Span {
    kind: "column" | "table" | "variable";
    name: string;
    /** The type of a column or variable, or the table of an alias. */
    type: string;
}

export class Completer {
    private readonly knowledge: Knowledge;
    /** The tables that the script creates, by the text from their CREATE on. */
    private created = new Map<string, Source[]>();

    private readonly types: ReadonlySet<string>;

    public constructor(knowledge: Knowledge) {
        this.knowledge = knowledge;
        this.types = new Set(types[knowledge.engine]);
    }

    /** Returns the suggestions for a position in a script. */
    public at(reader: ScriptReader, offset: number): Completion {
        const { engine, finder, order, keywords } = this.knowledge;
        const place = placeIn(reader, engine, offset);
        if (!place) {
            return nothing;
        }
        const { text, statement, start, isInRoutine } = place;
        const words = wordsIn(text, engine, statement.start, statement.end);
        // The word that is being typed isn't the name of anything yet.
        const names = new QueryNames(
            text,
            words.filter((word) => word.start !== start),
        );
        const ownNames = new QueryNames(
            text,
            wordsOfStatement(words, start, engine).filter((word) => word.start !== start),
        );
        const known = [...this.tablesOf(reader, statement), ...names.withQueries()];
        const sourcesHere = (): Source[][] =>
            ownNames.sourcesAt(start).map((sources) => sources.map((one) => triggerRows(one, engine, names, start)));
        const before = words.filter(({ end }) => end <= start);
        const variables = variablesIn(text, engine, before);
        // Not the end of a comment.
        const isBehindDot = before.at(-1)?.key === ".";
        const isAsked = start < offset;
        const [, owner] = isBehindDot ? (qualifier.exec(text.slice(Math.max(statement.start, start - 200), start)) ?? []) : [];
        if (owner !== undefined) {
            const name = owner.replace(/^["[`]|["\]`]$/g, "");
            const described = ownNames.describedAt(
                start,
                engine === "oracle" || engine === "pgsql" ? (key) => keywords.keywords.has(key) : undefined,
            );
            const sources = described ? [[described]] : sourcesHere();
            const found = columnsBehind(name, [...sources, this.recordsAt(place, words, names, sources, name)], known);
            const ofSchema = known.filter(({ table = [] }) => table.length > 1 && table.at(-2)!.toUpperCase() === name.toUpperCase());
            const members = found.offers.length + found.columnsOf.length > 0 ? [] : membersOf(engine, name, variables);
            const isUnknown = found.columnsOf.length + found.offers.length === 0;
            const precedesTables = isUnknown && clauseBefore(before, namesTables) === "SELECT";
            const mayBeSequence =
                isUnknown && engine === "oracle" && !variables.some((one) => one.name.toUpperCase() === name.toUpperCase());
            const others = [
                ...tableOffers(ofSchema, 1, ""),
                ...listOf(mayBeSequence && ofSchema.length === 0 ? ["NEXTVAL", "CURRVAL"] : []).offers,
                ...usedBehind(text, name, start).map((column) => offerOf(column, "column", -mostLikely)),
            ];
            const used = isAsked ? wordsLike(text, start, offset, before) : [];
            return members.length > 0 ? listOf(members) : { ...found, offers: isUnknown ? others : found.offers, precedesTables, used };
        }
        const defined = ownNames.definedAt(start);
        const attributes = attributesBehind(engine, before, variables);
        if (attributes) {
            return listOf(attributes);
        }
        const beginning = beginningOf(place, engine);
        const ownWords = before.filter((word) => word.start >= beginning);
        const code = codeBefore(place, beginning, engine);
        const expected = finder && expectedBehind(finder, code, engine);
        const likelihoods = order.likelihoods(isInRoutine ? wordsIn(code, engine) : ownWords, finder !== undefined);
        const nameScore = likelihoods.get(aName) ?? 0;
        // In `SELECT s(price)`, only a function fits.
        const isCall = text[offset] === "(";
        const valueScore = nameScore - (isCall ? 1 : 0);
        const declared = [...place.parameters, ...variables, ...(engine === "mysql" ? sessionVariables(text, start) : [])];
        const takesOnlyVariables = declared.length > 0 && isVariablePlace(before, engine, isInRoutine);
        const kinds = new Set(
            takesOnlyVariables
                ? ["variable" as const]
                : (sureKinds(before, isInRoutine) ?? expected?.kinds ?? guessedKinds(before, !finder && this.isOperand(before.at(-1)))),
        );
        if (defined) {
            kinds.add("column");
            kinds.delete("table");
        }
        if (before.at(-1)?.key === "BEGIN") {
            // For Oracle's grammar, this may also be the name of a variable, with its type behind it.
            kinds.delete("type");
        }
        const typeScore = likelihoods.get(aType) ?? 0;
        let tableScore = nameScore;
        if (engine === "oracle" && kinds.has("type") && !kinds.has("table") && !definesTable(before)) {
            // `v_salary employees.salary%TYPE`. Most variables have a plain type.
            kinds.add("table");
            tableScore = typeScore - 2;
        }
        if (kinds.has("column") && clauseBefore(before, namesTables) === "SELECT") {
            // `SELECT t.*` may name a table here, but someone who has typed a first letter hardly means one of all the tables in the
            // database.
            kinds.delete("table");
        }
        const spellingsOf = (word: string): readonly string[] => usualSpelling[`${engine} ${word}`] ?? [];
        const offers: Offer[] = [];
        const add = (words: Iterable<string>, kind: Offer["kind"], handicap = 0): void => {
            for (const word of words) {
                offers.push({ text: word, kind, score: (likelihoods.get(word) ?? 0) - handicap });
            }
        };
        if (takesOnlyVariables) {
            // No keyword fits.
        } else if (expected) {
            const isFirstOnLine = /(?:^|[\n;])\s*$/.test(text.slice(Math.max(0, start - 200), start));
            for (const { word, depth, isFunction, beginsStatement } of expected.words) {
                // SQL Server's statements need no semicolon before these.
                if (isFirstOnLine || !beginsStatement || /^(?:ELSE|END)$/.test(word)) {
                    const endsCase = word === "END" && before.at(-2)?.key === "ELSE";
                    const handicap = depth / 100 + (isFunction ? 1 : 0) - (endsCase ? mostLikely : 0);
                    add([word], isFunction ? "function" : "keyword", handicap);
                    add(spellingsOf(word), "keyword", handicap - 0.1);
                }
            }
        } else if (!kinds.has("new")) {
            // Without a grammar, only words that are common in such a place are offered before anything is typed.
            const isAnyLikely = isAsked && !(beginsValue.test(before.at(-1)?.key ?? "") && !isInDefinition(before));
            const values = new Set(isAsked ? usualFunctions[engine] : []);
            add(
                [...keywords.keywords].filter((word) => isAnyLikely || likelihoods.has(word) || values.has(word)),
                "keyword",
            );
        }
        const goesOn = isInRoutine && !takesOnlyVariables ? routineWordsBehind(ownWords) : [];
        add(goesOn, "keyword", -mostLikely - (ownWords.length > 0 ? nameScore : 0));
        add(isInRoutine && kinds.has("type") && isBehindDeclared(before) ? ["RECORD", "REFCURSOR"] : [], "type", -1);
        for (const word of usualBehind(engine, before, place.isTrigger)) {
            add([word], word === word.toUpperCase() ? "keyword" : "value", -mostLikely - nameScore);
        }
        if (kinds.has("type") && (expected || typeScore >= leastLikely || isAsked)) {
            const scoreOf = (type: string): number => typeScore + (likelihoods.get(type) ?? 0);
            offers.push(...types[engine].map((type) => ({ text: type, kind: "type" as const, score: scoreOf(type) })));
        }
        const isStatementStart = isInRoutine && ownWords.length === 0;
        const takesValue = !takesOnlyVariables && (kinds.has("column") || kinds.has("variable"));
        // For Oracle's grammar, a division could also be the end of a statement.
        const isDivided = before.at(-1)?.key === "/";
        const beginsHere = !isDivided && expected?.words.some(({ word, beginsStatement: isNext }) => word === "UPDATE" && !isNext);
        const columnsOf: Completion["columnsOf"] = [];
        const latest = new Map<string, number>();
        if (takesValue) {
            // A grammar distinguishes columns in a list, as in INSERT INTO t (a), from those in an expression.
            const isTable = kinds.has("table") && /^(?:FROM|JOIN)$/.test(before.at(-1)?.key ?? "");
            const mayCall = !isTable && (kinds.has("function") || (!expected && kinds.has("column")));
            add(mayCall ? keywords.functions : [], "function", 2);
            add(usualValues(engine), "keyword", 1);
            const isValue = new Set([
                ...(expected?.words ?? []).flatMap(({ word }) => [word, ...spellingsOf(word)]),
                ...usualValues(engine),
            ]);
            // REPLACE is both: it also follows CREATE OR.
            const isCalled = (word: string): boolean => keywords.functions.has(word) || !keywords.keywords.has(word);
            const takesNothing = (word: string): boolean => isAlone.test(word) || (engine !== "mysql" && isTime.test(word));
            const isUsual = mayCall && !beginsHere && !/^(?:RETURNS|SET|UPDATE)$/.test(before.at(-1)?.key ?? "");
            const usual = isAsked && isUsual ? this.usualAt(text, start, before, declared, sourcesHere()) : [];
            const last = before
                .slice(-2)
                .map(({ key }) => key)
                .join(" ");
            // Nearly every HAVING begins with one of these, and most other columns of such a query are grouped.
            const hasGroups = last.endsWith("HAVING") || ownNames.isGroupedAt(start);
            const isBest = (word: string): boolean => hasGroups && ofGroups.test(word.toUpperCase());
            const usualWords = usualWordsBehind.find(([behind]) => behind.test(last))?.[1] ?? [];
            usual.unshift(...(isAsked ? usualWords.filter((word) => isValue.has(word)) : []));
            const fitting = usual.filter(
                (word) => isCalled(word.toUpperCase()) || (isValue.has(word.toUpperCase()) && !(isCall && takesNothing(word))),
            );
            const typed = text.slice(start, offset).toUpperCase();
            const begun = [...new Set(fitting.map((word) => word.toUpperCase()))].filter((word) => word.startsWith(typed));
            // Where variables are called `l_name`, an L rather begins a variable.
            const isPrefix = declared.some(({ name }) => name.toUpperCase().startsWith(`${typed}_`));
            const places = placesOfFunctions(before).slice(isPrefix ? -1 : 0);
            places.forEach((place, index) => begun[index] && latest.set(begun[index], place));
            offers.push(
                ...fitting.map((word, index) => ({
                    text: word,
                    kind: isCalled(word) ? ("function" as const) : ("keyword" as const),
                    score: nameScore - (isBest(word) ? -0.6 : 0.6) - index / 1000,
                })),
            );
        }
        const takesException = isExceptionPlace(before);
        if (takesValue || takesOnlyVariables || isStatementStart || takesException) {
            const usable = takesException ? declared : declared.filter(({ type = "" }) => !/^exception$/i.test(type));
            // In PL/SQL, `l_ids(1)` is an element of a collection.
            const partner = partnerOf(before);
            // Only a JOIN mostly compares two columns.
            const isCompared = partner !== "" && clauseBefore(before, clause) !== "ON";
            const score = (engine === "oracle" ? nameScore : valueScore) + (isCompared ? 0.55 : 0);
            offers.push(...variableOffers(usable, before, score, partner));
        }
        if (takesValue || isStatementStart || before.at(-1)?.key === "SET") {
            const mayBeFound = isInRoutine && /^(?:AND|ELSIF|IF|NOT|OR|WHEN|WHILE)$/.test(before.at(-1)?.key ?? "");
            const known = [...(mayBeFound ? ["FOUND"] : []), ...(place.isTrigger ? (triggerWords[engine] ?? []) : [])];
            add(known, "keyword", 0.5 - nameScore);
        }
        if (takesValue) {
            // Above the columns: a query that names its results usually sorts by them.
            const results = namesResults[engine].test(clauseBefore(before, clause) ?? "") ? ownNames.resultsAt(start) : [];
            offers.push(...results.map((column) => offerOf(column, "column", valueScore + 0.5)));
        }
        const common = commonColumns(before, () => sourcesHere()[0] ?? [], known);
        offers.push(...common.map((column) => offerOf(column, "column", mostLikely + nameScore)));
        const procedure = engine === "mssql" ? calledProcedure(before) : undefined;
        const created = procedure ? parametersOf(reader.text, procedure) : [];
        const parameters = procedure && created.length === 0 ? usedParameters(text, procedure, start) : created;
        offers.push(...parameters.map((one) => offerOf(one, "variable", mostLikely + nameScore)));
        const isNext = takesValue && (engine === "oracle" || engine === "pgsql") && /^[(,]$/.test(before.at(-1)?.key ?? "");
        const call = isNext ? before.slice(listAround(before).open - 1) : [];
        if (call[1]?.key === "(" && call[0]!.kind === "word") {
            // After a named argument, all others must be named, too.
            const isNamed = call.some(({ key }, at) => key === ">" && call[at - 1]!.key === "=" && call[at]!.depth === call[1]!.depth + 1);
            const near = text.slice(Math.max(0, start - farthestRoutine), start + farthestRoutine);
            const score = nameScore + (isNamed ? mostLikely : -0.55);
            const parameters = namedParameters(near, engine, call[0]!.key).filter(({ name }) =>
                call.every(({ key }, at) => key !== name.toUpperCase() || call[at + 1]?.key !== "="),
            );
            offers.push(...parameters.map((one) => ({ ...offerOf(one, "variable", score), written: `${one.name} => ` })));
        }
        let precedesTables = false;
        if (takesValue) {
            const hasRows = !isInValues(before) || clauseBefore(before, /^(?:MERGE|;)$/) === "MERGE";
            const filled = ownNames.filledAt(start);
            const sources = hasRows ? sourcesHere() : [];
            const readable = defined ? [[defined]] : filled ? [[sourceNamed(sources, filled.name) ?? filled]] : sources;
            const mayReadMore = hasRows && !holdsNoColumns.test(lastHead(before));
            if (readable.length === 0 && mayReadMore) {
                precedesTables = kinds.has("column") && clauseBefore(before, namesTables) === "SELECT";
                // People write the columns before the table.
                for (const { name, columns = [] } of beginsHere ? [] : known) {
                    const ofTable = columns.map(({ type = "", ...column }) => ({ ...column, type: `${type} ${name}`.trim() }));
                    offers.push(...ofTable.map((column) => offerOf(column, "column", valueScore - 1)));
                }
            }
            const hasOneSource = readable.flat().length === 1;
            for (const [distance, sources] of readable.entries()) {
                for (const source of sources) {
                    const score = valueScore - distance;
                    const columns = columnsOfSource(source, known);
                    const of = { name: source.written ?? source.name, distance };
                    offers.push(...(columns ?? []).map((column) => ({ ...offerOf(column, "column", score), of })));
                    if (!defined) {
                        // Nobody needs help with a single letter, or puts the name of the only table in front of its columns.
                        const isNeeded = source.name.length > 1 && !(hasOneSource && source.table?.at(-1) === source.name);
                        // Conditions often compare with a row of an outer query. A query that joins tables mostly names them before their
                        // columns.
                        const isFirst = isAsked && distance === 0 && sources.length > 1 && source.table?.at(-1) !== source.name;
                        const place = isFirst ? 0.1 : -0.5 - distance / 100;
                        offers.push({ text: source.name, kind: "table", score: isNeeded ? valueScore + place : score - 0.75 });
                    }
                    if (!columns && source.table) {
                        columnsOf.push({ table: source.table, score, of });
                    }
                }
            }
        }
        if (kinds.has("procedure")) {
            add(usualProcedures(engine), "function", beginsHere && isAsked ? -leastLikely : 1);
        }
        if (kinds.has("table")) {
            offers.push(...tableOffers(known, tableScore + 1, partnerOf(before)));
            add(usualTables(engine), "keyword");
        }
        // PostgreSQL's grammar expects only a function there.
        const isLateral = before.at(-1)?.key === "LATERAL";
        const takesSource = kinds.has("table") && (!takesValue || /^(?:APPLY|FROM|JOIN)$/.test(before.at(-1)?.key ?? ""));
        if (isAsked && (isLateral || takesSource)) {
            const sources = usualSources[engine];
            offers.push(
                ...sources.map((word, index) => ({ text: word, kind: "function" as const, score: nameScore - 0.3 - index / 1000 })),
            );
        }
        const used = takesValue && isAsked ? wordsLike(text, start, offset, before) : [];
        for (const offer of offers) {
            const place = latest.get(offer.text.toUpperCase());
            if (place !== undefined && offer.kind !== "column") {
                offer.latest = place;
            }
        }
        return { offers: best(offers), names: { kinds: [...kinds], score: tableScore }, columnsOf, precedesTables, used };
    }

    /** Whether a word is a complete value or name, so that another one can't follow. */
    private isOperand(word: Word | undefined): boolean {
        const { keywords } = this.knowledge;
        const isName = word?.kind === "word" && !keywords.keywords.has(word.key) && !this.types.has(word.key);
        return word !== undefined && (isName || word.key === ")" || word.kind === "name" || word.kind === "string");
    }

    /** Returns what people write in place of a value, most likely first: common functions, and those already in the text. */
    private usualAt(
        text: string,
        place: number,
        before: readonly Word[],
        declared: readonly Column[],
        sources: readonly (readonly Source[])[],
    ): string[] {
        const { engine, keywords } = this.knowledge;
        const usual = usualFunctions[engine];
        const weights = new Map(usual.map((word, index) => [word, mostUsual * lessUsual ** index]));
        const names = new Map<string, string>();
        for (const [key, { name, count }] of callsAround(text, place, engine)) {
            const isCall = weights.has(key) || keywords.functions.has(key) || !(keywords.keywords.has(key) || this.types.has(key));
            if (count > 0 && isCall) {
                weights.set(key, (weights.get(key) ?? 0) + Math.log2(1 + count));
                names.set(key, /[A-Z].*[a-z]|[a-z].*[A-Z]/.test(name) ? name : key);
            }
        }
        const isOfRows = mayAggregate(before);
        const isInQuery = beginsQuery.test(before[lastStatement(before)]?.key ?? "");
        const tables = sources.flat().flatMap(({ table }) => (table ? [table] : []));
        const readsCatalog = tables.some((table) => /^(?:sys|information_schema|pg_\w+)$/i.test(table.at(-2) ?? table[0] ?? ""));
        const readsData = tables.length > 0 && !readsCatalog;
        const { isWanted, isOdd } = fitOf(before, {
            engine,
            clause: clauseBefore(before, clause),
            isInQuery,
            readsCatalog,
            readsData,
            declared,
        });
        const repeated = repeatedBehind(before);
        // `@State = ERROR_STATE()`
        const partner = partnerOf(before);
        const scored = [...weights].map(([key, weight]) => {
            const isUnlikely = isOdd(key) || (!isOfRows && ofRows.test(key));
            const gain = (isWanted(key) || repeated.has(key) ? mostUsual : 0) + (isAkin(key, partner) ? 2 * mostUsual : 0);
            return { name: names.get(key) ?? key, score: isUnlikely ? 0 : weight + gain };
        });
        return scored.toSorted((one, other) => other.score - one.score).map(({ name }) => name);
    }

    /**
     * Returns rows that don't come from a query's sources: those of a loop, a variable or a trigger, or the ones that a statement changes.
     */
    private recordsAt(
        { text, start, changed: ofTrigger }: Place,
        words: readonly Word[],
        names: QueryNames,
        sources: Source[][],
        owner: string,
    ): Source[] {
        const { engine } = this.knowledge;
        const found = names.loopRows();
        const declared = engine === "oracle" ? words.filter((word) => word.start < start) : [];
        for (const { name, type = "" } of variablesIn(text, engine, declared)) {
            const [, table] = /^(.+)%rowtype$/i.exec(type) ?? [];
            found.push(...(table ? [{ name, table: table.split(".") }] : []));
        }
        if (ofTrigger && /^(?:new|old)$/i.test(owner)) {
            return [...found, { name: owner, table: ofTrigger }];
        }
        const changed = changedRows[engine].test(owner) ? names.changedAt(start) : undefined;
        const table = changed && (sourceNamed(sources, changed.name)?.table ?? changed.table);
        return table ? [...found, { name: owner, table }] : found;
    }

    /** Returns what the name at a position refers to, if the script shows its type. */
    public meaningAt(reader: ScriptReader, offset: number): Meaning | undefined {
        const { engine } = this.knowledge;
        const place = placeIn(reader, engine, offset);
        if (!place) {
            return undefined;
        }
        const { text, statement } = place;
        const words = wordsIn(text, engine, statement.start, statement.end);
        const at = words.findIndex(({ start, end, kind }) => start <= offset && offset <= end && (kind === "word" || kind === "name"));
        const word = words[at];
        if (!word) {
            return undefined;
        }
        const { start, end, content } = word;
        const isNamed = ({ name }: Column): boolean => name.toUpperCase() === content;
        // If the position is in the declaration itself, all of that is included.
        const next = words.findIndex((other, index) => index > at && /^(?:;|BEGIN|END)$/.test(other.key));
        const upToHere = words.slice(0, Math.min(next < 0 ? Infinity : next, at + longestDeclaration));
        const variable = [...place.parameters, ...variablesIn(text, engine, upToHere)].findLast(isNamed);
        if (variable?.type) {
            return { start, end, kind: "variable", name: variable.name, type: variable.type };
        }
        const names = new QueryNames(text, words);
        const known = [...this.tablesOf(reader, statement), ...names.withQueries()];
        const sources = names.sourcesAt(start);
        const isQualified = words[at - 1]?.key === ".";
        const owner = isQualified ? sourceNamed(sources, words[at - 2]?.content ?? "") : undefined;
        for (const source of owner ? [owner] : isQualified ? [] : sources.flat()) {
            const column = columnsOfSource(source, known)?.find(isNamed);
            if (column?.type) {
                return { start, end, kind: "column", name: `${source.name}.${column.name}`, type: column.type };
            }
        }
        const source = isQualified ? undefined : sourceNamed(sources, content);
        return source?.table && source.name.toUpperCase() === content
            ? { start, end, kind: "table", name: source.name, type: source.table.join(".") }
            : undefined;
    }

    /** Completes many sample positions in advance, so that the first real answers are quick. Pauses after each one. */
    public *practise(samples: readonly string[]): Generator<undefined, void> {
        const { engine } = this.knowledge;
        for (const sample of samples) {
            const reader = new ScriptReader(sample, engine);
            const words = wordsIn(sample, engine);
            const step = Math.ceil(words.length / mostPractice);
            for (let at = 0; at < words.length; at += step) {
                this.at(reader, words[at]!.start);
                yield;
            }
        }
    }

    /**
     * Returns the tables that the script creates. It searches for their CREATE, since a batch may be long. Table variables end with their
     * batch.
     */
    private tablesOf(reader: ScriptReader, statement: Span): Source[] {
        const { engine } = this.knowledge;
        const { text } = reader;
        const batch = reader.pieceAt(statement.start);
        const created = new Map<string, Source[]>();
        const known: Source[] = [];
        const beginnings = Array.from(text.matchAll(createsTable), ({ index }) => index);
        for (const [at, index] of beginnings.entries()) {
            const own = text.slice(index, Math.min(beginnings[at + 1] ?? Infinity, index + longestTable));
            const [table] = this.created.get(own) ?? new QueryNames(own, wordsIn(own, engine)).createdTables();
            created.set(own, table ? [table] : []);
            const isInScope = !table?.name.startsWith("@") || (batch && batch.start <= index && index < batch.end);
            known.push(...(table && isInScope ? [table] : []));
        }
        this.created = created;
        return known;
    }
}

/** Returns the words of the statement around a position, in a batch or a routine with many statements. */
function wordsOfStatement(words: readonly Word[], place: number, engine: EngineId): readonly Word[] {
    if (engine === "mssql") {
        const own = statementsAndConditions(words).findLast(({ start }) => start <= place);
        const end = own && words.find(({ start, key }) => start >= own.end && key !== ";")?.start;
        // After an IF, there are no sources yet.
        return own && (end === undefined || place <= end)
            ? words.filter(({ start }) => own.start <= start && start < (end ?? Infinity))
            : [];
    }
    const at = words.findIndex(({ start }) => start >= place);
    const first = lastStatement(at < 0 ? words : words.slice(0, at));
    // A condition is complete before the statements that depend on it.
    const isHead = /^(?:ELSEIF|ELSIF|FOR|IF|UNTIL|WHILE)$/.test(words[first]?.key ?? "");
    const isEnd = (key: string): boolean => key === ";" || (isHead && /^(?:DO|LOOP|THEN)$/.test(key));
    const next = at < 0 ? -1 : words.findIndex(({ key }, index) => index >= at && isEnd(key));
    // The first word of a statement can't be a column.
    return first === at ? [] : words.slice(first, next < 0 ? undefined : next);
}

/** The clauses that may use the names of a query's results. */
const namesResults: Record<EngineId, RegExp> = {
    mssql: /^ORDER$/,
    oracle: /^ORDER$/,
    pgsql: /^(?:GROUP|ORDER)$/,
    mysql: /^(?:GROUP|HAVING|ORDER)$/,
    sqlite: /^(?:GROUP|HAVING|ORDER)$/,
};

/** The score of the most common function relative to one that the text already contains, and the factor from each one to the next. */
const mostUsual = 4;
const lessUsual = 0.97;

/** In characters. */
const farthestCall = 10_000;

/** Values that take no arguments. MySQL allows empty parentheses after the times. */
const isAlone = /^(?:CASE|FALSE|NULL|SYSDATE|TRUE)$/i;
const isTime = /^CURRENT_(?:DATE|TIMESTAMP)$/i;

/** Words that nearly always follow certain others. */
const usualWordsBehind: readonly (readonly [behind: RegExp, words: readonly string[]])[] = [
    // Not an argument of a function.
    [
        /(?:^|\W |\b(?:ALL|AND|ANY|APPLY|AS|BY|ELSE|EXISTS|FROM|IF|IN|JOIN|LATERAL|NOT|OR|RETURN|SELECT|SOME|THEN|USING|WHERE) )\($/,
        ["SELECT"],
    ],
    [/SELECT$/, ["DISTINCT", "TOP"]],
    [/\b(?:AVG|COUNT|SUM|\w+_?AGG|GROUP_CONCAT) \($/, ["DISTINCT"]],
    [/GROUP BY$/, ["ROLLUP", "CUBE", "GROUPING"]],
];

/** After these, a word before a parenthesis isn't a function: `DBCC x (`, `GROUPING SETS (`, `FOR XML PATH (`. */
const noFunction = /^(?:AS|DBCC|FUNCTION|GROUPING|INDEX|INSERT|INTO|KEY|ON|PRAGMA|PROC|PROCEDURE|REFERENCES|TABLE|VIEW|WITH|XML)$/;

/** Returns how often the text around a position calls each function. */
function callsAround(text: string, place: number, engine: EngineId): Map<string, { name: string; count: number }> {
    const from = text.lastIndexOf("\n", Math.max(0, place - farthestCall)) + 1;
    const words = wordsIn(text, engine, from, Math.min(text.length, place + farthestCall)).filter(({ start }) => start !== place);
    const calls = new Map<string, { name: string; count: number }>();
    for (const [index, { key, kind, start, end }] of words.entries()) {
        const before = words[index - 1]?.key ?? "";
        // A call that is a statement returns nothing.
        if (kind === "word" && words[index + 1]?.key === "(" && !/^(?:[.;]|BEGIN|LOOP)$/.test(before) && !noFunction.test(before)) {
            const known = calls.get(key) ?? { name: text.slice(start, end), count: 0 };
            known.count += 1;
            calls.set(key, known);
        }
    }
    return calls;
}

/** After `JOIN u USING (`, returns the columns that several sources have. */
function commonColumns(before: readonly Word[], sources: () => readonly Source[], known: readonly Source[]): Column[] {
    const open = before.findLastIndex(({ key }) => /^[()]$/.test(key));
    if (before[open]?.key !== "(" || before[open - 1]?.key !== "USING") {
        return [];
    }
    const columns = sources().flatMap((source) => columnsOfSource(source, known) ?? []);
    const named = (one: Column): Column[] => columns.filter(({ name }) => name.toUpperCase() === one.name.toUpperCase());
    return columns.filter((column) => named(column).length > 1 && named(column)[0] === column);
}

/** In a trigger, `FROM inserted` has the columns of the trigger's table. */
function triggerRows(source: Source, engine: EngineId, names: QueryNames, place: number): Source {
    const isChanged = engine === "mssql" && source.table?.length === 1 && changedRows.mssql.test(source.table[0]!);
    return isChanged ? { ...source, table: names.changedAt(place)?.table ?? source.table! } : source;
}

/** Returns the procedure whose arguments are being typed: `EXEC dbo.p @a = 1, `. */
function calledProcedure(before: readonly Word[]): string | undefined {
    const exec = before.findLastIndex(({ key }) => /^(?:EXEC|EXECUTE|;)$/.test(key));
    let name = before[exec + 2]?.key === "=" ? exec + 3 : exec + 1;
    while (before[name + 1]?.key === ".") {
        name += 2;
    }
    const isArgument = /^[^;(]/.test(before[exec]?.key ?? ";") && (name === before.length - 1 || before.at(-1)!.key === ",");
    return isArgument ? before[name]?.content : undefined;
}

/** Returns the parameters of a procedure that the script creates. */
function parametersOf(text: string, procedure: string): Column[] {
    for (const { index, 1: name } of text.matchAll(/\bproc(?:edure)?\s+(?:[\w$#]+\.|\[[^\]]+\]\.)?([\w$#]+|\[[^\]]+\])/gi)) {
        if (name!.replace(/^\[|\]$/g, "").toUpperCase() === procedure) {
            const words = wordsIn(text, "mssql", index, index + longestTable);
            const end = words.findIndex(({ key }, at) => key === "AS" && !words[at - 1]?.key.startsWith("@"));
            return variablesIn(text, "mssql", [{ ...words[0]!, key: "CREATE" }, ...words.slice(0, end < 0 ? undefined : end)]);
        }
    }
    return [];
}

/** Returns the parameters that the last calls of a procedure have named: `EXEC p @a = 1, @b = 2`. */
function usedParameters(text: string, procedure: string, place: number): Column[] {
    const names = new Set<string>();
    let isCalled = false;
    const words = wordsIn(text, "mssql", Math.max(0, place - farthestCall), place);
    for (const [at, { key, content, start, end }] of words.entries()) {
        isCalled = content === procedure || (isCalled && !/^(?:EXEC|EXECUTE|GO|SELECT|SET|;)$/.test(key));
        if (isCalled && key.startsWith("@") && words[at + 1]?.key === "=") {
            names.add(text.slice(start, end));
        }
    }
    return [...names].map((name) => ({ name }));
}

/** Returns the parameters of a routine in PL/SQL or PL/pgSQL that a text declares. */
function namedParameters(text: string, engine: EngineId, routine: string): Column[] {
    const found = new RegExp(`\\b(?:function|procedure)\\s+(?:[\\w$#]+\\.)?${routine.replaceAll("$", "\\$")}\\s*\\(`, "i").exec(text);
    const words = found ? wordsIn(text, engine, found.index, found.index + longestHead) : [];
    const end = words.findIndex(({ key, depth }) => key === ")" && depth === 0);
    return variablesIn(text, engine, words.slice(0, end + 1));
}

/** MySQL's `@x` needs no declaration, and stays until the session ends. */
function sessionVariables(text: string, place: number): Column[] {
    const found = text.slice(Math.max(0, place - farthestRoutine), place).matchAll(/(?<![\w@'"`])@[\w$]+/g);
    return [...new Set(Array.from(found, ([name]) => name))].map((name) => ({ name }));
}

/**
 * A variable that is named like `meant` comes first, then the one that was declared after the last one in use, since people write lists in
 * the same order. The others follow by their last use.
 */
function variableOffers(declared: readonly Column[], before: readonly Word[], score: number, meant: string): Offer[] {
    const lastUse = new Map(before.map(({ content, start }) => [content, start]));
    const placeOf = ({ name }: Column): number => lastUse.get(name.toUpperCase()) ?? 0;
    const latest = Math.max(...declared.map(placeOf));
    const next = latest > 0 ? declared[declared.findIndex((one) => placeOf(one) === latest) + 1] : undefined;
    const rank = (one: Column): number => (isAkin(one.name, meant) ? Infinity : one === next ? latest : placeOf(one));
    const sorted = declared.toSorted((one, other) => (rank(one) === rank(other) ? 0 : rank(other) - rank(one)));
    return sorted.map((variable, index) => {
        const place = isAkin(variable.name, meant) ? 0.1 : -0.1 - (0.4 * index) / sorted.length;
        return offerOf(variable, "variable", score + place);
    });
}

/** Returns the words near a position that begin with the typed letters, except those that the same list already has. */
function wordsLike(text: string, start: number, offset: number, before: readonly Word[]): string[] {
    const near = text.slice(Math.max(0, start - farthestCall), start) + text.slice(offset, start + farthestCall);
    const typed = text.slice(start, offset).replaceAll(/\W/g, "\\$&");
    const found = near.matchAll(new RegExp(String.raw`(?<![\w$#@])${typed}[\w$#]+`, "gi"));
    const listed = new Set(listAround(before).items.map((at) => before[at]?.content));
    return [...new Set(Array.from(found, ([name]) => name.toUpperCase()))].filter((name) => !listed.has(name));
}

const isNamed = (source: Source, name: string): boolean => source.name.toUpperCase() === name.toUpperCase();

/** The last ones come first, since people mostly go on with the table that they have just created. A foreign key is named like its table. */
const tableOffers = (tables: readonly Source[], score: number, key: string): Offer[] =>
    tables.map(({ name }, index) => ({
        text: name,
        kind: "table",
        score: score - (isAkin(name.replace(/s$/i, ""), key.replace(/_?id$/i, "")) ? 0 : (tables.length - index) / 1000),
    }));

/** Returns the names that a text has behind an owner, such as the fields of a record. The last ones come first. */
function usedBehind(text: string, owner: string, place: number): Column[] {
    const near = text.slice(Math.max(0, place - farthestCall), place);
    const names = near.matchAll(new RegExp(String.raw`(?<![\w.])${owner.replaceAll(/\W/g, "\\$&")}\.(\w+)`, "gi"));
    return [...new Set(Array.from(names, ([, name]) => name!).toReversed())].map((name) => ({ name }));
}

const offerOf = ({ name, type, written }: Column, kind: Offer["kind"], score: number): Offer => ({
    text: name,
    kind,
    score,
    ...(type && { detail: type }),
    ...(written && { written }),
});

const columnsOfSource = ({ table, columns }: Source, known: readonly Source[]): readonly Column[] | undefined =>
    columns ?? (table && known.findLast((source) => isNamed(source, table.at(-1)!))?.columns);

/** Returns words as suggestions, most likely first. */
const listOf = (words: readonly string[]): Completion => ({
    ...nothing,
    offers: words.map((text, index) => ({ text, kind: "keyword", score: -index })),
});

function columnsBehind(owner: string, sources: Source[][], known: readonly Source[]): Completion {
    const source = sourceNamed(sources, owner);
    const columns = source && columnsOfSource(source, known);
    return {
        offers: (columns ?? []).map((column, index) => offerOf(column, "column", -index)),
        names: { kinds: ["column"], score: 0 },
        columnsOf: !columns && source?.table ? [{ table: source.table, score: 0 }] : [],
    };
}

/** Returns each word once, best first. A column appears once for each of its sources. */
function best(offers: readonly Offer[]): Offer[] {
    const found = new Map<string, Offer[]>();
    for (const offer of offers.toSorted((one, other) => other.score - one.score)) {
        const key = offer.text.toUpperCase();
        const others = found.get(key) ?? [];
        if (others.every(({ of }) => offer.of && of && of.name !== offer.of.name)) {
            found.set(key, [...others, offer]);
        }
    }
    return [...found.values()].flat().toSorted((one, other) => other.score - one.score);
}
