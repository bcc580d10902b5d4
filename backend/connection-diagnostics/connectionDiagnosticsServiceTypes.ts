/** What lies between a name in a form and a session, in the order in which it is tried. */
export type ConnectionStep = "name" | "port" | "proxy" | "tunnel" | "tls" | "sign-in" | "database";
