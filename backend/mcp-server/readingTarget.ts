import type { Target } from "../connections/savedConnection.ts";

/** With the login that the user has made for the assistant, in place of their own. */
export function readingTarget(target: Target): Target {
    const { connection, secrets } = target;
    if (connection.assistantUser && connection.hasAssistantPassword && !secrets.assistantPassword) {
        throw new Error(
            `Pelquin doesn't have the password of ${connection.assistantUser} any more. The user can type it again in the form of ${connection.name}.`,
        );
    }
    const own = connection.assistantUser
        ? { connection: { ...connection, user: connection.assistantUser }, secrets: { ...secrets, password: secrets.assistantPassword } }
        : { connection, secrets };
    return { ...target, connection: { ...own.connection, readOnly: true }, secrets: own.secrets, onlyQueries: true };
}
