const includedKinds = [
    "includeTables",
    "includeViews",
    "includeProcedures",
    "includeFunctions",
    "includeSequences",
    "includeUserTypes",
] as const;

export type SchemaCompareOptions = Record<"detailed" | "includeSystemSchemas" | (typeof includedKinds)[number], boolean>;

/** Everything except the system schemas is compared unless switched off. Values of the wrong type are ignored. */
export function normalizeCompareOptions(options: { readonly [name in keyof SchemaCompareOptions]?: unknown } = {}): SchemaCompareOptions {
    return {
        detailed: options.detailed !== false,
        includeTables: options.includeTables !== false,
        includeViews: options.includeViews !== false,
        includeProcedures: options.includeProcedures !== false,
        includeFunctions: options.includeFunctions !== false,
        includeSequences: options.includeSequences !== false,
        includeUserTypes: options.includeUserTypes !== false,
        includeSystemSchemas: options.includeSystemSchemas === true,
    };
}

/** Whether a cached snapshot, taken with the first options, serves a request for the second. */
export function snapshotCoversOptions(
    snapshot: Readonly<Partial<SchemaCompareOptions>>,
    requested?: Readonly<Partial<SchemaCompareOptions>>,
): boolean {
    const request = normalizeCompareOptions(requested);
    return (
        snapshot.detailed === request.detailed
        && snapshot.includeSystemSchemas === request.includeSystemSchemas
        && includedKinds.every((kind) => !request[kind] || snapshot[kind])
    );
}
