const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

/**
 * Returns what has been changed elsewhere while a form was open, which may be for days. `typed` is what the form would save, `base` the
 * saved value when the form was last changed, and `saved` the current one. The user's input stays, except for the assistant's rights, since
 * someone may have revoked them.
 */
export function changedElsewhere<Saved extends { assistant?: unknown }>(typed: Saved, base: Saved, saved: Saved): Partial<Saved> {
    const fields = [...new Set(Object.keys({ ...base, ...saved }))] as (keyof Saved)[];
    const changed = fields.filter(
        (field) => !isSame(base[field], saved[field]) && (field === "assistant" || isSame(typed[field], base[field])),
    );
    return Object.fromEntries(changed.map((field) => [field, saved[field]])) as Partial<Saved>;
}
