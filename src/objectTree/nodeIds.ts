/** Names a node of the object tree by the way to it, so that it is the same after a restart: the connection's id, the database, then what is below. */
export const nodeIdOf = (...steps: string[]): string => steps.map(encodeURIComponent).join("/");

const stepsOf = (nodeId: string): string[] => nodeId.split("/").map(decodeURIComponent);

export const getConnectionFromNodeId = (nodeId: string): string => stepsOf(nodeId)[0]!;

/** The database that a node of the tree belongs to; nothing for a connection, and where the connection has one only. */
export const getDatabaseFromNodeId = (nodeId: string): string | undefined => stepsOf(nodeId)[1] || undefined;
