/*
 * Matches the lower-case name of a declared type against patterns from top to bottom, where the
 * first match wins, and falls back to text if none fits.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { decimalType, readTypeText } from "../../typeText.ts";

/**
 * Returns what the declared type suggests. SQLite doesn't enforce it, so lengths mean nothing, and the column may contain values of other
 * types.
 */
export function toCanonical(type: string): CanonicalType {
    const { name, size, scale = 0 } = readTypeText(type);
    // Being first, this also takes names such as "interval" or "bigint unsigned", whatever the
    // later patterns would say.
    if (/int/.test(name)) {
        return { kind: "integer", bits: 64 };
    }
    if (/char|clob|text/.test(name)) {
        return { kind: "text" };
    }
    if (/blob|binary/.test(name)) {
        return { kind: "binary" };
    }
    if (/real|floa|doub/.test(name)) {
        return { kind: "float", bits: 64 };
    }
    if (name.startsWith("bool")) {
        return { kind: "boolean" };
    }
    if (name === "date") {
        return { kind: "date" };
    }
    if (/^(?:datetime|timestamp)/.test(name)) {
        return { kind: "timestamp", ...(name.includes("with time zone") && { hasZone: true }) };
    }
    if (/^time\b/.test(name)) {
        return { kind: "time", ...(name.includes("with time zone") && { hasZone: true }) };
    }
    if (/^(?:uuid|guid)/.test(name)) {
        return { kind: "uuid" };
    }
    if (name.startsWith("json")) {
        return { kind: "json", isVerbatim: true };
    }
    if (/^(?:dec|num|money)/.test(name)) {
        // "numeric(5,-2)" gets precision 7 and scale 0, while a bare "numeric" has no limits.
        return size === undefined ? { kind: "decimal" } : decimalType(size, scale);
    }
    return { kind: "text" };
}
