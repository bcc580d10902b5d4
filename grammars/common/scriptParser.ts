import { Parser, type DecisionState, type Token, type TokenStream } from "antlr4ng";
import { ScriptPredictor, type Network } from "./scriptPredictor.ts";

/** Where a dialect's grammar has what every dialect has. */
export interface ScriptGrammar {
    /** The rule for one statement of any kind. */
    readonly statement: string;
    /** Rules that hold a list of declarations, or of statements, with separators. */
    readonly declarationLists?: readonly string[];
    /** Matches the rules of an expression if each kind of operator has its own, from the loosest to the tightest. */
    readonly operators?: RegExp;
    /** The rule for a name. */
    readonly name: string;
    /** Tokens that part statements, also those that may be names too. */
    readonly separators: readonly number[];
    /** Whether one stands between any two statements. */
    readonly needsSeparators?: boolean;
    /** Words that may be names and still tell where a mistake is over. */
    readonly landmarks?: readonly number[];
    /**
     * What messages call the beginning of a rule or a group of tokens, by their names; the widest first. What they better
     * keep quiet about has an empty word.
     */
    readonly words: Readonly<Record<string, string>>;
}

/** What the parsers of all dialects share. */
export abstract class ScriptParser extends Parser {
    public readonly grammar: ScriptGrammar;

    public constructor(input: TokenStream, grammar: ScriptGrammar) {
        super(input);
        this.grammar = grammar;
        // The generated constructor, which runs after this one, sets a predictor of the runtime. Ours takes its place.
        Object.defineProperty(this, "interpreter", {
            configurable: true,
            set: (runtimes: Network) => {
                const value = new ScriptPredictor(this, this.adapt(runtimes));
                Object.defineProperty(this, "interpreter", { value, writable: true });
            },
        });
    }

    /** Gives the network that predictions follow, where that is not the whole grammar's. */
    protected adapt(network: Network): Network {
        return network;
    }

    /** Whether to leave out what a rule may repeat or take at most once, though it would fit. */
    public skips(_decision: DecisionState): boolean {
        return false;
    }

    /** The token to blame where the given one does not fit. */
    public culpritOf(token: Token): Token {
        return token;
    }

    public get predictor(): ScriptPredictor {
        return this.interpreter as ScriptPredictor;
    }
}
