import { createConnection } from "./connection.ts";

/** The back end that opened this window. The window opens the connection when it starts, and a test opens one to its own back end. */
export const backend = createConnection();
