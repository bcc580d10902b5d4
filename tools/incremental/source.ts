/*
 * Turns a grammar into the C source of a tree-sitter parser. The rules become numbered symbols,
 * with the tokens first, and then parser states. These numbers tie the output together: the
 * lexer's constants and word lists, the parse table, the scanner's sets and the symbol names use
 * the same ones, so they have to come from one call of `parserSource`. Each part is a list of C
 * lines, joined at the end, and their order matters because C needs a name to be defined before
 * its use.
 */
import type { Grammar } from "../../language/incremental/grammars/grammar.ts";
import { readRules } from "./notation.ts";
import { buildStates, type Action, type State } from "./tables.ts";

/** The tokens of the lexer besides punctuation and the kinds of words. */
const lexerTokens = ["comment", "name", "string", "number", "variable", "operator", "label"];

/** Found by the scanner, which remembers the earlier text: see `lexer.c`. */
const scannerTokens = ["openMark", "closeMark", "delimiter"];

/**
 * The scanner's tokens that can come: never, at the start of the text, where a body can begin, elsewhere. The scanner has to run before
 * every token to keep track.
 */
const scannerSets = [[], ["delimiter"], ["openMark", "closeMark", "delimiter"], ["closeMark", "delimiter"]];

/**
 * The keys include the quotation marks, because that is how punctuation appears among the symbols.
 * A parenthesis can't be part of a C constant, so `"("` becomes TOKEN_OPEN.
 */
const punctuation: Record<string, string> = { '"("': "open", '")"': "close", '";"': "semicolon", '","': "comma", '"."': "dot" };

/** Punctuation needs no colour, and a tree without it is faster to walk. */
const isHidden = /^["_]|^(end|operator)$/;

/**
 * Adds an underscore only between a small letter and a capital: openMark becomes OPEN_MARK, while
 * SELECT stays whole.
 */
const constantOf = (name: string): string => name.replace(/(?=[A-Z])(?<=[a-z])/g, "_").toUpperCase();
const define = (name: string, value: string | number): string => `#define ${name} ${value}`;
const array = (type: string, name: string, values: (string | number)[]): string =>
    `static const ${type} ${name}[] = {${values.join(",")}};`;

/** A sorted list of words as one string, with the offset of each. */
function wordList(name: string, words: string[]): string[] {
    // There is one more offset than there are words, so the last word's end can be found like the
    // others. For "as" and "by", the text is "as by " and the offsets are 0, 3 and 6. They are
    // stored as uint16_t, which limits the text to 65,535 characters.
    const starts = [0];
    words.forEach((word) => starts.push(starts.at(-1)! + word.length + 1));
    return [
        define(`${name.toUpperCase()}_COUNT`, words.length),
        `static const char ${name}_text[] = ${JSON.stringify(words.map((word) => `${word} `).join(""))};`,
        array("uint16_t", `${name}_starts`, starts),
    ];
}

function lexerSource(tokens: string[], { lexer, words: { function: functions, ...words } }: Grammar): string[] {
    // A word whose kind isn't among the tokens of this grammar counts as a keyword.
    const numberOf = (token: string): number => (tokens.includes(token) ? tokens.indexOf(token) : tokens.indexOf("keyword"));
    const listed = Object.entries(words).flatMap(([token, list]) =>
        list
            .trim()
            .split(/\s+/)
            .map((word) => [word, token] as const),
    );
    // Words that the rules mention in capitals have a token of their own. Both SELECT and ^SELECT
    // give the pair SELECT, SELECT.
    const named = tokens
        .filter((token) => /^\^?[A-Z]+$/.test(token))
        .map((token) => token.replace("^", ""))
        .map((word) => [word, word] as const);
    // A word can be in several pairs, but the map holds it once. Its keys and values have the same
    // order, so an index in the word list is also the index in both token arrays.
    const tokenOf = new Map([...listed, ...named].toSorted(([one], [other]) => (one < other ? -1 : 1)));
    // Token 0 is the end of the text and gets no constant. Tokens with ^ get none either: the
    // lexer finds their numbers in `line_word_tokens`. If SELECT is token 20 and ^SELECT is 21,
    // the word has 20 in `word_tokens` and 21 in `line_word_tokens`. If only ^SELECT exists,
    // `word_tokens` has the number of keyword.
    return [
        ...tokens.flatMap((token, index) =>
            index === 0 || token.startsWith("^") ? [] : define(`TOKEN_${constantOf(punctuation[token] ?? token)}`, index),
        ),
        ...Object.entries(lexer).map(([option, value]) =>
            define(constantOf(option), typeof value === "string" ? JSON.stringify(value) : 1),
        ),
        ...wordList("word", [...tokenOf.keys()]),
        array("uint8_t", "word_tokens", [...tokenOf.values()].map(numberOf)),
        array(
            "uint8_t",
            "line_word_tokens",
            [...tokenOf.values()].map((token) => numberOf(tokens.includes(`^${token}`) ? `^${token}` : token)),
        ),
        ...wordList("function", functions.trim().split(/\s+/).toSorted()),
        '#include "lexer.c"',
    ];
}

function textOf(action: Action): string {
    if (action === "accept") {
        return "ACCEPT_INPUT()";
    }
    return "shift" in action ? `SHIFT(${action.shift})` : `REDUCE(${action.reduce},${action.length})`;
}

/** The states in the library's format: the symbols of each state are grouped by their target. */
function tableSource(tokens: string[], states: State[]): string[] {
    // An action is identified by its index in this list. Before it is the number of actions that belong together, which is always one here.
    const actionList = ["{.entry={.count=0}}"];
    // Returns the index of the count, which is right before the action. The first action is added
    // at index 2, so its place is 1, also when it comes again; the next new one gets 3. Place 0
    // means that there is no action.
    function placeOf(action: string): number {
        const place = actionList.indexOf(action);
        return place > 0 ? place - 1 : actionList.push("{.entry={.count=1}}", action) - 2;
    }

    const table: number[] = [];
    const known = new Map<string, number>();
    const starts = states.map(({ actions, next }, state) => {
        const places = new Map([...actions].map(([token, action]) => [token, placeOf(textOf(action))]));
        if (state === 0) {
            // The library reserves this state for errors.
            tokens.forEach((_, token) => places.set(token, placeOf("RECOVER()")));
        }
        // Has to come after the loop for state 0, which would replace it with RECOVER.
        places.set(tokens.indexOf("comment"), placeOf("SHIFT_EXTRA()"));
        const groups = new Map<number, number[]>();
        places.forEach((place, token) => groups.set(place, [...(groups.get(place) ?? []), token]));
        // The value is the place of an action for tokens, but the next state for nodes. The
        // library tells them apart by the symbol's number.
        const sections = [...groups, ...[...next].map(([symbol, target]): [number, number[]] => [target, [symbol]])];
        // For example, 2, 1,2,4,5, 7,1,30 has two sections: the action at place 1 for tokens 4 and
        // 5, and state 7 after symbol 30.
        const row = [sections.length, ...sections.flatMap(([value, group]) => [value, group.length, ...group])];
        // States with equal rows share one. A known row starts before the end of the table, so
        // only a new one is added.
        const start = known.get(row.join()) ?? table.length;
        if (start === table.length) {
            known.set(row.join(), start);
            table.push(...row);
        }
        return start;
    });
    return [
        array("uint16_t", "table", table),
        array("uint32_t", "table_starts", starts),
        array("TSParseActionEntry", "actions", actionList),
    ];
}

/** The C source of a parser for the incremental parsing library. */
export function parserSource(name: string, grammar: Grammar): string {
    const rules = readRules(grammar.rules, [...lexerTokens, ...scannerTokens, ...Object.keys(grammar.words)]);
    const { symbols, tokenCount } = rules;
    const tokens = symbols.slice(0, tokenCount);
    // Throws if the grammar has conflicts or gaps. The special tokens may be missing from a
    // state's actions: comments are added to every state by `tableSource`.
    const states = buildStates(rules, "script", ["comment", ...scannerTokens]);
    // This order numbers the SCANNED constants, the columns of the scanner's sets and its symbol
    // map, so all three have to use this list.
    const scanned = scannerTokens.filter((token) => tokens.includes(token));
    const openMark = tokens.indexOf("openMark");
    // Symbols that differ only in a leading ^, quotation marks or the part from a dot on get the
    // same name. `public_symbols` then maps them to the first of them, so that they look like one
    // kind of node.
    const names = symbols.map((symbol) => symbol.replace(/^\^|"|\..+/g, ""));
    return [
        "#include <tree_sitter/parser.h>",
        define("TEXT_START", 1),
        ...scanned.map((token, index) => define(`SCANNED_${constantOf(token)}`, index)),
        ...lexerSource(tokens, grammar),
        ...tableSource(tokens, states),
        array(
            "char *const",
            "names",
            names.map((name) => JSON.stringify(name)),
        ),
        array(
            "TSSymbolMetadata",
            "metadata",
            symbols.map((symbol, index) => `{${!isHidden.test(symbol)},${index >= tokenCount}}`),
        ),
        array(
            "TSSymbol",
            "public_symbols",
            names.map((name) => names.indexOf(name)),
        ),
        array(
            "TSLexMode",
            "modes",
            states.map(({ actions }, state) => {
                // An index in `scannerSets`. State 0 has no actions of its own and gets set 3.
                // Without scanner tokens, the mode has set 0, with which the library doesn't call
                // a scanner.
                const scannerSet = state === 1 ? 1 : actions.has(openMark) ? 2 : 3;
                return `{${state === 1 ? "TEXT_START" : 0},${scanned.length > 0 ? scannerSet : 0}}`;
            }),
        ),
        `static const TSLanguage language = {
            .version = 14, .symbol_count = ${symbols.length}, .token_count = ${tokenCount}, .state_count = ${states.length}, .production_id_count = 1,
            .small_parse_table = table, .small_parse_table_map = table_starts, .parse_actions = actions,
            .symbol_names = names, .symbol_metadata = metadata, .public_symbol_map = public_symbols,
            .lex_modes = modes, .lex_fn = read_token,`,
        ...(scanned.length === 0
            ? []
            : [
                  `
            .external_token_count = ${scanned.length},
            .external_scanner = {
                (const bool[]){${scannerSets.flatMap((set) => scanned.map((token) => set.includes(token)))}},
                (const TSSymbol[]){${scanned.map((token) => tokens.indexOf(token))}},
                .scan = read_mark, .serialize = save_mark, .deserialize = restore_mark,
            },`,
              ]),
        "};",
        `const TSLanguage *tree_sitter_${name}(void) { return &language; }`,
        "",
    ].join("\n");
}
