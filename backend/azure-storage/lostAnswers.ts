// If the answer to a request gets lost, it is sent again. The service may then refuse it because the change has already been made.

interface Failure {
    statusCode?: number;
    details?: { errorCode?: string };
    /** The method of a request that may have been carried out before it was sent again. */
    repeated?: string;
}

/** Whether the service was too busy to begin. After any other failure, the change may have been made. */
export const wasRejected = (error: unknown): boolean => [429, 503].includes((error as Failure).statusCode ?? 0);

export const noteRepeated = (error: unknown, repeated: string): unknown => Object.assign(error as Failure, { repeated } satisfies Failure);

export const wasRepeated = (error: unknown): boolean => (error as Failure).repeated !== undefined;

/** Waits until something has been created or deleted, by this request or by an earlier one whose answer was lost. */
export async function untilDone(work: Promise<unknown>): Promise<void> {
    try {
        await work;
    } catch (error) {
        const { repeated, details } = error as Failure;
        const isDone = repeated === "DELETE" ? /(?:NotFound|BeingDeleted)$/ : /AlreadyExists$/;
        if (!wasRepeated(error) || !isDone.test(details?.errorCode ?? "")) {
            throw error;
        }
    }
}
