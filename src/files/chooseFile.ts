import type { ReactNode } from "react";
import { create } from "zustand";
import type { FileState } from "../../backend/files/requests.ts";

export interface FileQuestion {
    /** The purpose of the file: "Open a script". */
    title: string;
    /** The label of the button: "Open", "Save". */
    verb: string;
    /** The suggested name, if the file may be new. Its extension is added to a name that has none. */
    newName?: string;
    /** Whether the current folder can be chosen, too. With "only", nothing else can. */
    takesFolder?: boolean | "only";
    /** Whether several files and folders can be chosen at once. Clicking a folder then selects it. */
    takesMany?: boolean;
    /** Shown below the list: other settings for the files. */
    more?: ReactNode;
    /** A folder or file. The dialog starts in the same folder, or else where the user last chose a file. */
    near?: string;
}

export interface ChosenFile {
    path: string;
    /**
     * The current state of the file, or null if it doesn't exist yet. If a new file was asked for, the user has agreed to replace this one.
     */
    state: FileState | null;
    /** Other files that were chosen in the same folder. */
    others?: string[];
}

export interface AskedFile extends FileQuestion {
    answer: (chosen: ChosenFile | undefined) => void;
}

export const useFileQuestion = create<{ asked: AskedFile | undefined }>(() => ({ asked: undefined }));

/** Whether the dialog with this answer is still open. */
export const isAsked = (answer: AskedFile["answer"]): boolean => useFileQuestion.getState().asked?.answer === answer;

/** Lets the user choose a file on the back end's machine. Returns undefined if the user cancels. */
export function chooseFile(question: FileQuestion): Promise<ChosenFile | undefined> {
    useFileQuestion.getState().asked?.answer(undefined);
    return new Promise((resolve) => {
        const asked: AskedFile = {
            ...question,
            answer(chosen) {
                // A late answer must not close the next dialog.
                if (isAsked(answer)) {
                    useFileQuestion.setState({ asked: undefined });
                }
                resolve(chosen);
            },
        };
        const { answer } = asked;
        useFileQuestion.setState({ asked });
    });
}

/** Lets the user choose files and folders from one folder. */
export async function chooseFiles(question: Omit<FileQuestion, "newName" | "takesMany">): Promise<string[] | undefined> {
    const chosen = await chooseFile({ ...question, takesMany: true });
    return chosen && [chosen.path, ...(chosen.others ?? [])];
}
