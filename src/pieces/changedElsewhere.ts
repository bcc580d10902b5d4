const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

/**
 * What has been changed elsewhere of something that an open form shows: a form may stay open for days. `typed` is what it would save, `base`
 * what was saved when it was last changed, and `saved` what is saved now. What was typed stays, except for the assistant's rights, which
 * somebody may have taken away.
 */
export function changedElsewhere<Saved extends { assistant?: unknown }>(typed: Saved, base: Saved, saved: Saved): Partial<Saved> {
    const fields = [...new Set(Object.keys({ ...base, ...saved }))] as (keyof Saved)[];
    const changed = fields.filter(
        (field) => !isSame(base[field], saved[field]) && (field === "assistant" || isSame(typed[field], base[field])),
    );
    return Object.fromEntries(changed.map((field) => [field, saved[field]])) as Partial<Saved>;
}
