import { StatementError } from "../sessions/backendSession.ts";
import type { ClonePart, NewDatabase } from "./cloneTypes.ts";
import { databaseIdentity } from "./databaseIdentity.ts";

/**
 * Creates the copy's database with `make`, and reports what must be removed if the work ends early. The server's answer may be lost, so it
 * first reports that the database may soon exist, unless the name is already taken.
 */
export async function makeAndTell<Made>(
    copy: NewDatabase,
    send: (part: ClonePart) => Promise<void>,
    make: () => Promise<Made>,
): Promise<Made> {
    // A file is created immediately or not at all.
    const mayBeLost = copy.server.connection.engine !== "sqlite" && (await databaseIdentity(copy)) === undefined;
    if (mayBeLost) {
        await send({ is: "making" });
    }
    const made = await make().catch(async (error: unknown) => {
        if (mayBeLost && error instanceof StatementError) {
            await send({ is: "refused" });
        }
        throw error;
    });
    await send({ is: "made" });
    return made;
}
