/** A state in which a rule continues, and the rules that wait for it to end. */
export interface Frame {
    readonly state: number;
    readonly below: CallStacks;
}

/**
 * The possible call stacks at one place of a text. Stacks with the same lower frames share them, and equal sets are the same object, so
 * anything computed for a set is computed once.
 */
export class CallStacks {
    public readonly id: number;
    /** The top frames, one for each state, sorted by state. */
    public readonly frames: readonly Frame[];
    /** The height of the tallest stack. */
    public readonly height: number;
    /** The stacks after the next token, by its signal. */
    public after: Map<number, CallStacks> | undefined;
    /** The stacks with one more frame on top, by that frame's state. */
    public under: Map<number, CallStacks> | undefined;
    /** The stacks below a rule called from these, by the state in which the caller continues. */
    public called: Map<number, CallStacks> | undefined;
    /** These stacks put on top of others. */
    public onto: Map<CallStacks, CallStacks> | undefined;

    public constructor(id: number, frames: readonly Frame[]) {
        this.id = id;
        this.frames = frames;
        this.height = frames.reduce((height, { below }) => Math.max(height, below.height + 1), 0);
    }
}

/** Values that take the place of a state at the bottom of a stack. */
export const bottom = {
    /** The unknown caller of the lowest rule. Nothing has looked it up yet. */
    caller: -1,
    /** The same caller, after it has taken a token. */
    callerWentOn: -2,
    /** The lowest rule has no caller: the text ends with it. */
    nobody: -3,
    /** Minus the number of a rule: any possible caller of that rule. */
    anyCaller: -4,
};

/** Creates and caches all sets of call stacks. */
export class CallStackTable {
    /** How many sets of stacks and unions are cached. */
    public size = 0;
    public readonly nothing = this.make([]);
    public readonly caller = this.single({ state: bottom.caller, below: this.nothing });
    public readonly callerWentOn = this.single({ state: bottom.callerWentOn, below: this.nothing });
    public readonly nobody = this.single({ state: bottom.nobody, below: this.nothing });
    private readonly sets = new Map<string, CallStacks>();
    private readonly unions = new Map<string, CallStacks>();
    private readonly addsNothing: (state: number, above: number) => boolean;
    private readonly canEnd: (state: number) => boolean;

    /** @param addsNothing whether a rule can continue only in ways that a rule above it already had. */
    public constructor(addsNothing: (state: number, above: number) => boolean, canEnd: (state: number) => boolean) {
        this.addsNothing = addsNothing;
        this.canEnd = canEnd;
    }

    private make(frames: readonly Frame[]): CallStacks {
        this.size += 1;
        return new CallStacks(this.size, frames);
    }

    public anyCallerOf(rule: number): CallStacks {
        return this.single({ state: bottom.anyCaller - rule, below: this.nothing });
    }

    /** The top frames of the stacks after a rule that continues in a state is put on them. Without a state, the rule is over. */
    public top(state: number | undefined, below: CallStacks): readonly Frame[] {
        return state === undefined ? below.frames : [{ state, below: this.neededUnder(state, below) }];
    }

    /** The stacks below a rule that was called from others, which continue in the given state. */
    public called(state: number, caller: CallStacks): CallStacks {
        caller.called ??= new Map();
        let result = caller.called.get(state);
        if (!result) {
            result = this.of(this.top(state, caller));
            caller.called.set(state, result);
        }
        return result;
    }

    private neededUnder(above: number, stacks: CallStacks): CallStacks {
        if (stacks.frames.every(({ state }) => !this.addsNothing(state, above))) {
            return stacks;
        }
        return this.of(
            stacks.frames.flatMap((frame) => (this.addsNothing(frame.state, above) ? this.neededUnder(above, frame.below).frames : frame)),
        );
    }

    /** The set of all stacks that have one of these frames on top. */
    public of(frames: readonly Frame[]): CallStacks {
        const [first] = frames;
        if (!first) {
            return this.nothing;
        }
        if (frames.every(({ state, below }) => state === first.state && below === first.below)) {
            return this.single(first);
        }
        const belows = new Map<number, Set<CallStacks>>();
        for (const { state, below } of frames) {
            belows.set(state, (belows.get(state) ?? new Set()).add(below));
        }
        const merged = [...belows].toSorted(([a], [b]) => a - b).map(([state, sets]): Frame => ({ state, below: this.union([...sets]) }));
        // Where a rule may also end at once, the frames below it are covered already.
        const waiting = merged.filter(({ state }) => this.canEnd(state)).flatMap(({ below }) => below.frames);
        const needed = merged.filter((frame) => !waiting.some(({ state, below }) => state === frame.state && below === frame.below));
        if (needed.length === 1) {
            return this.single(needed[0]!);
        }
        const name = needed.map(({ state, below }) => `${state}:${below.id}`).join();
        let result = this.sets.get(name);
        if (!result) {
            result = this.make(needed);
            this.sets.set(name, result);
        }
        return result;
    }

    /**
     * The union of the sets. Stacks share frames, and a union needs the unions of the frames below. Without the cache, this would visit
     * every single stack of nested brackets, and their number doubles with each level.
     */
    private union(sets: readonly CallStacks[]): CallStacks {
        if (sets.length === 1) {
            return sets[0]!;
        }
        const sorted = sets.toSorted((one, other) => other.height - one.height || one.id - other.id);
        const name = sorted.map(({ id }) => id).join();
        let result = this.unions.get(name);
        if (!result) {
            // The rest of a taller stack adds nothing to it.
            const needed = sorted.filter((set, index) => index === 0 || !this.comesTo(sorted[index - 1]!, set));
            result = needed.length === 1 ? needed[0]! : this.of(needed.flatMap(({ frames }) => frames));
            this.unions.set(name, result);
            this.size += 1;
        }
        return result;
    }

    /** Whether some stacks are what remains of others when all rules above them end at once. */
    private comesTo(stacks: CallStacks, rest: CallStacks): boolean {
        let left = stacks;
        while (left.height > rest.height && left.frames.length === 1 && this.canEnd(left.frames[0]!.state)) {
            left = left.frames[0]!.below;
        }
        return left === rest;
    }

    private single(frame: Frame): CallStacks {
        const { state, below } = frame;
        below.under ??= new Map();
        let result = below.under.get(state);
        if (!result) {
            result = this.make([frame]);
            below.under.set(state, result);
        }
        return result;
    }

    /** Puts stacks on top of their caller's. */
    public onto(stacks: CallStacks, caller: CallStacks): CallStacks {
        if (stacks === this.caller || caller === this.caller) {
            return stacks === this.caller ? caller : stacks;
        }
        stacks.onto ??= new Map();
        let result = stacks.onto.get(caller);
        if (!result) {
            result = this.of(
                stacks.frames.flatMap(({ state, below }) =>
                    state === bottom.caller ? caller.frames : this.top(state, this.onto(below, caller)),
                ),
            );
            stacks.onto.set(caller, result);
        }
        return result;
    }
}
