/** A state of the grammar in which a rule goes on, and the rules that wait for it to end. */
export interface Frame {
    readonly state: number;
    readonly below: CallStacks;
}

/**
 * The call stacks that are possible at one place of a text. Stacks share the frames in which they end alike, and equal
 * sets are one object, so that whatever is found out about a set is found out once.
 */
export class CallStacks {
    public readonly id: number;
    /** The top frames in the order of their states, one for each state. */
    public readonly frames: readonly Frame[];
    /** Of the tallest one. */
    public readonly height: number;
    /** What becomes of the stacks, by what is read next. */
    public after: Map<number, CallStacks> | undefined;
    /** The stacks with one more frame on top, by its state. */
    public under: Map<number, CallStacks> | undefined;
    /** The stacks below a rule that was called from these, by the state in which these go on. */
    public called: Map<number, CallStacks> | undefined;
    /** The stacks standing on others. */
    public onto: Map<CallStacks, CallStacks> | undefined;

    public constructor(id: number, frames: readonly Frame[]) {
        this.id = id;
        this.frames = frames;
        this.height = frames.reduce((height, { below }) => Math.max(height, below.height + 1), 0);
    }
}

/** What stands in the place of a state where a stack ends. */
export const bottom = {
    /** Whoever called the lowest rule. Nobody has looked yet. */
    caller: -1,
    /** The same, but it has taken a token by now. */
    callerWentOn: -2,
    /** Nobody called the lowest rule: the text ends with it. */
    nobody: -3,
    /** Less the number of a rule: anyone who can call it. */
    anyCaller: -4,
};

/** Makes the sets of call stacks and knows them all. */
export class CallStackTable {
    /** How many sets of stacks and unions of them are remembered. */
    public size = 0;
    public readonly nothing = this.make([]);
    public readonly caller = this.single({ state: bottom.caller, below: this.nothing });
    public readonly callerWentOn = this.single({ state: bottom.callerWentOn, below: this.nothing });
    public readonly nobody = this.single({ state: bottom.nobody, below: this.nothing });
    private readonly sets = new Map<string, CallStacks>();
    private readonly unions = new Map<string, CallStacks>();
    private readonly addsNothing: (state: number, above: number) => boolean;
    private readonly canEnd: (state: number) => boolean;

    /** @param addsNothing whether a rule could go on only in ways that one above it has had before. */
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

    /** The top frames of the stacks when a rule goes on in a state above them; without a state, the rule is over. */
    public top(state: number | undefined, below: CallStacks): readonly Frame[] {
        return state === undefined ? below.frames : [{ state, below: this.neededUnder(state, below) }];
    }

    /** What waits below a rule that was called from other stacks, which go on in a state. */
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
        // Where a rule may also be over at once, what waits below it needs no frame of its own.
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
     * The stacks of all sets. They share frames, and a union asks for those of what lies below: unless each is remembered,
     * that looks at every single stack of nested brackets, and there are twice as many at each level.
     */
    private union(sets: readonly CallStacks[]): CallStacks {
        if (sets.length === 1) {
            return sets[0]!;
        }
        const sorted = sets.toSorted((one, other) => other.height - one.height || one.id - other.id);
        const name = sorted.map(({ id }) => id).join();
        let result = this.unions.get(name);
        if (!result) {
            // What is left of taller stacks adds nothing to them.
            const needed = sorted.filter((set, index) => index === 0 || !this.comesTo(sorted[index - 1]!, set));
            result = needed.length === 1 ? needed[0]! : this.of(needed.flatMap(({ frames }) => frames));
            this.unions.set(name, result);
            this.size += 1;
        }
        return result;
    }

    /** Whether some stacks are left of others when all rules above them are over at once. */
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

    /** Puts stacks onto those of their caller. */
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
