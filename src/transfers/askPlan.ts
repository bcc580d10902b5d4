/*
 * Covers the time between the wish for a transfer and its start. First `planned` runs the check
 * and shows its progress, with a way to cancel. The result then goes to `askPlan`, which turns it
 * into a question, or lets the transfer pass without one if there is nothing to report. The answer
 * says how to treat names that exist already.
 */
import type { IfThere } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import type { Pending } from "../../desktop/requests.ts";
import { sizeText } from "../files/fileFacts.ts";
import { ask, type Choice } from "../pieces/questions.tsx";
import { tellWork } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";

/** What is known about a transfer before it starts. */
interface Plan {
    files: number;
    bytes: number;
    /**
     * How many of the files exist at the target. `firstThere` may name fewer than that; `someOf`
     * then adds the rest as a number.
     */
    there: number;
    firstThere: readonly string[];
    archived: number;
}

/** "a.txt, b.txt and 12 more" */
export const someOf = (first: readonly string[], count: number): string =>
    first.join(", ") + (count > first.length ? ` and ${(count - first.length).toLocaleString("en")} more` : "");

/** Checks what a transfer involves. This may take long, so the user can cancel it. */
export async function planned<Found>(what: string, planning: Pending<number, Found>): Promise<Found> {
    const text = `Checking the files to be ${what}`;
    const shown = tellWork(text, () => planning.cancel());
    try {
        // The await is needed: without it, finally would run at once and the progress would vanish
        // while the check is still going on.
        return await planning.onPart((files) => shown.update(`${text}: ${counted(files, "file")} so far`, 0));
    } finally {
        // Also reached when planning fails or is cancelled, so the message doesn't stay behind.
        shown.end();
    }
}

/** Asks the user if anything would be lost or fail. Returns what to do about existing names, or undefined if the user cancels. */
export async function askPlan(
    title: string,
    verb: "Copy" | "Download",
    { files, bytes, there, firstThere, archived }: Plan,
    others: readonly string[],
): Promise<IfThere | undefined> {
    const notes = [
        ...(there > 0 ? [`Already exists: ${someOf(firstThere, there)}.`] : []),
        ...(archived > 0
            ? [
                  `${counted(archived, "file")} in the archive can't be read and will fail. Move them to another tier first, which takes hours.`,
              ]
            : []),
        ...others,
    ];
    // Nothing to confirm. "ask" leaves the decision open for a name that turns up at the target
    // after the check.
    if (notes.length === 0) {
        return "ask";
    }
    // With 3 files of which 1 exists, the choices are "Replace it" and "Copy the other 2 files".
    // If all of them exist, skipping would leave nothing to transfer, so only replacing is
    // offered.
    const choices: Choice<IfThere>[] =
        there === 0
            ? [{ id: "ask", label: `${verb} ${counted(files, "file")}`, kind: "next" }]
            : [
                  { id: "replace", label: there === 1 ? "Replace it" : `Replace ${counted(there, "file")}`, kind: "danger" },
                  ...(files > there
                      ? [
                            {
                                id: "skip" as const,
                                label: `${verb} the other ${files - there === 1 ? "one" : counted(files - there, "file")}`,
                                kind: "next" as const,
                            },
                        ]
                      : []),
              ];
    return ask({
        title,
        text: [`${counted(files, "file")}, ${sizeText(bytes)}.`, ...notes].join(" "),
        stay: `${verb} nothing`,
        choices,
    });
}
