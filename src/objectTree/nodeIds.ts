/**
 * Identifies a node of the object tree by its path, so that it stays the same after a restart: the connection's ID, the database ("" if the
 * connection has only one), then the rest.
 */
export const nodeIdOf = (parent: string | undefined, ...steps: string[]): string =>
    [...(parent === undefined ? [] : [parent]), ...steps.map(encodeURIComponent)].join("/");

const stepsOf = (nodeId: string): string[] => nodeId.split("/").map(decodeURIComponent);

export const getConnectionFromNodeId = (nodeId: string): string => stepsOf(nodeId)[0]!;

/** Undefined for connections, for nodes about a complete server, and if the connection has only one database. */
export const getDatabaseFromNodeId = (nodeId: string): string | undefined => stepsOf(nodeId)[1] || undefined;
