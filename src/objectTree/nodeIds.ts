/**
 * Names a node of the object tree by the way to it, so that it is the same after a restart: the connection's id, the database
 * ("" where the connection has one only), then what is below.
 */
export const nodeIdOf = (parent: string | undefined, ...steps: string[]): string =>
    [...(parent === undefined ? [] : [parent]), ...steps.map(encodeURIComponent)].join("/");

const stepsOf = (nodeId: string): string[] => nodeId.split("/").map(decodeURIComponent);

export const getConnectionFromNodeId = (nodeId: string): string => stepsOf(nodeId)[0]!;

/** Nothing for a connection, for what its whole server has, and where the connection has one database only. */
export const getDatabaseFromNodeId = (nodeId: string): string | undefined => stepsOf(nodeId)[1] || undefined;
