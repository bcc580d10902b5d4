/*
 * Derives the target that the assistant connects with, leaving the given one unchanged because
 * each step copies.
 */
import type { Target } from "../connections/savedConnection.ts";

/** Replaces the user's own login with the one that they created for the assistant. */
export function readingTarget(target: Target): Target {
    const { connection, secrets } = target;
    if (connection.assistantUser && connection.hasAssistantPassword && !secrets.assistantPassword) {
        throw new Error(
            `Pelquin no longer has the password of ${connection.assistantUser}. The user can enter it again in the settings of ${connection.name}.`,
        );
    }
    const own = connection.assistantUser
        ? { connection: { ...connection, user: connection.assistantUser }, secrets: { ...secrets, password: secrets.assistantPassword } }
        : { connection, secrets };
    // Set after the spreads, so both limits override whatever the target held, and also apply when
    // no separate login exists and the user's own is kept.
    return { ...target, connection: { ...own.connection, readOnly: true }, secrets: own.secrets, onlyQueries: true };
}
