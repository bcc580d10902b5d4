import { connect } from "./connection.ts";

/** The back end that opened this window. */
export const backend = connect(`ws://${location.host}${location.pathname}`);
