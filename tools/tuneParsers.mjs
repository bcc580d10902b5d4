// Changes generated parsers so that they run three times as fast.
import { readFileSync, writeFileSync } from "node:fs";

/** Replaces all matches and fails if there are none. A newer generator may write different code, and the only sign would be a slower parser. */
function replacer(file) {
    let text = readFileSync(file, "utf8");
    return {
        replace(pattern, replacement) {
            if (text.search(pattern) < 0) {
                throw new Error(`${file} doesn't contain ${pattern}. Compare the generator's output with ${import.meta.url}.`);
            }
            text = text.replace(pattern, replacement);
        },
        write: (imports) => writeFileSync(file, `${imports}\n${text}`),
    };
}

const networks = (name) =>
    new RegExp(`new antlr\\.${name}\\(this, (\\w+\\._ATN), (\\w+\\.\\w+), new antlr\\.PredictionContextCache\\(\\)\\)`);

/** With more members than this, the engine is slow to find them in a class. */
const quicklyFound = 1_000;

const constant = /public static readonly (\w+) = (\d+);/g;

/** Changes code that makes lexers and parsers load slowly. Returns the constants by name. */
function tuneStart(file, replace) {
    const constants = new Map([...readFileSync(file, "utf8").matchAll(constant)].map(([, name, number]) => [name, number]));
    // Each constant gives its class a new shape, with a copy of everything that it had before. Assigning them all from one object avoids
    // that, but the engine is then slow to find them. That matters only for a lexer, and not for one that has too many constants anyway.
    if (file.endsWith("Parser.ts") || constants.size > quicklyFound) {
        const all = JSON.stringify(Object.fromEntries(constants)).replaceAll(/:"(\d+)"/g, ":$1");
        replace(/(?=public static readonly \w+ = \d+;)/, `static { Object.assign(this, ${all}); }\n    `);
        replace(constant, "declare public static readonly $1: number;");
    }
    // The engine compiles a list of a hundred thousand numbers far more slowly than it parses them from a string.
    replace(
        /(_serializedATN: number\[\] = )(\[[\d,\s-]+\])/,
        (_, name, numbers) => `${name}JSON.parse("${numbers.replaceAll(/\s/g, "")}")`,
    );
    // The generator has already checked its own output.
    const options = "{ readOnly: false, verifyATN: false, generateRuleBypassTransitions: false }";
    replace(/new antlr\.ATNDeserializer\(\)/, `new antlr.ATNDeserializer(${options})`);
    return constants;
}

/**
 * A parse tree has hundreds of classes. Shared code is slow to read or write their fields, so each class assigns its own, and each
 * rule passes the values of its context that `ScriptParser` needs.
 */
export function tuneParser(file) {
    const { replace, write } = replacer(file);
    const numbers = tuneStart(file, replace);
    // The generated code compares the next token with one class constant after another, up to thousands in a row. With numbers, the engine
    // can use a jump table.
    replace(/\b\w+Parser\.(\w+)\b/g, (whole, name) => numbers.get(name) ?? whole);
    replace(/extends antlr\.ParserRuleContext/g, "extends ScriptContext");
    replace(
        /(public constructor\(parent: antlr\.ParserRuleContext \| null, invokingState: number\) \{\s*)super\(parent, invokingState\);/g,
        "$1super(null); this.start = null; this.stop = null; this.children = noChildren; this.invokingState = invokingState; this.parent = parent;",
    );
    // Replacing the runtime's predictor afterwards would make every access to the parser slow.
    replace(networks("ParserATNSimulator"), "this.foresee($1, $2)");
    replace(/this\.enterRule\(localContext, (\d+), [\w.]+\);/g, "localContext.start = this.enter(localContext, $1);");
    replace(/this\.exitRule\(\);/g, "localContext.children = this.leave(localContext); localContext.stop = this.lastToken();");
    // An alternative without a name of its own uses the existing context.
    replace(
        /(localContext = new \w+\(localContext\);\s*)?this\.(?:enterOuterAlt\(localContext, \d+\)|context = localContext);/g,
        (whole, named) => (named ? `${named}this.rename(localContext);` : ""),
    );
    replace(
        /this\.enterRecursionRule\(localContext, (\d+), [\w.]+, _p\);/g,
        "localContext.start = this.enterRecursion(localContext, $1, _p);",
    );
    replace(/this\.context!\.stop = this\.tokenStream\.LT\(-1\);/g, "localContext.stop = this.tokens.last();");
    replace(
        /this\.unrollRecursionContexts\(parentContext\);/g,
        "localContext.stop = this.tokens.last(); localContext.children = this.leaveRecursion(localContext, parentContext);",
    );
    replace(
        /this\.pushNewRecursionContext\(localContext, _startState, [\w.]+\);/g,
        `localContext.start = previousContext.start; previousContext.stop = this.tokens.last();
        previousContext.parent = localContext; previousContext.invokingState = _startState;
        previousContext.children = this.nest(localContext, previousContext);`,
    );
    replace(
        /this\.errorHandler\.sync\(this\);(\s*(?:alternative = |switch \())this\.interpreter\.adaptivePredict\(this\.tokenStream, (\d+), this\.context\)/g,
        "$1this.choose($2)",
    );
    replace(/this\.errorHandler\.sync\(this\);/g, "if (!this.predictor.goesOn()) { this.errorHandler.sync(this); }");
    replace(/this\.errorHandler\.reportMatch\(this\);\s*this\.consume\(\);/g, "this.take();");
    replace(/this\.tokenStream\.LA\(1\)/g, "this.tokens.nextType()");
    write('import { noChildren, ScriptContext } from "../../common/scriptContext.ts";');
}

export function tuneLexer(file) {
    const { replace, write } = replacer(file);
    tuneStart(file, replace);
    replace(networks("LexerATNSimulator"), "new ScriptLexerSimulator(this, $1, $2)");
    write('import { ScriptLexerSimulator } from "../../common/scriptLexerSimulator.ts";');
}
