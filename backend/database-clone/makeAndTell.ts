import { StatementError } from "../sessions/backendSession.ts";
import type { ClonePart, NewDatabase } from "./cloneTypes.ts";
import { databaseIdentity } from "./databaseIdentity.ts";

/**
 * Makes the copy's database by `make`, and tells what must be removed if the work ends early. The server's answer may be lost, so it is told
 * beforehand that there may soon be a database, unless one has that name already.
 */
export async function makeAndTell<Made>(
    copy: NewDatabase,
    send: (part: ClonePart) => Promise<void>,
    make: () => Promise<Made>,
): Promise<Made> {
    // A file is there at once or not at all.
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
