import { createConnection } from "./connection.ts";

/** The back end that opened this window. The start of the window opens the connection, and a test opens one to a back end of its own. */
export const backend = createConnection();
