import type { Target } from "../connections/savedConnection.ts";

/** With the login that the user has made for the assistant, in place of their own. */
export function readingTarget(target: Target): Target {
    const { connection, secrets } = target;
    const own = connection.assistantUser
        ? { connection: { ...connection, user: connection.assistantUser }, secrets: { ...secrets, password: secrets.assistantPassword } }
        : { connection, secrets };
    return { ...target, connection: { ...own.connection, readOnly: true }, secrets: own.secrets, onlyQueries: true };
}
