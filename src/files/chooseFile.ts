import type { ReactNode } from "react";
import { create } from "zustand";
import type { FileState } from "../../backend/files/requests.ts";

export interface FileQuestion {
    /** What will happen with the file: "Open a script". */
    title: string;
    /** The word of the button: "Open", "Save". */
    verb: string;
    /** For a file that may be new: what it is called at first. Its ending is added to a name that has none. */
    newName?: string;
    /** Whether the folder in sight can be chosen, too; with "only" nothing else can. */
    takesFolder?: boolean | "only";
    /** Whether several files and folders can be chosen at once, folders by a click on them. */
    takesMany?: boolean;
    /** Stands below the list: what else is to be said about the files. */
    more?: ReactNode;
    /** A folder or a file, beside which the dialog begins. Else that's where the user chose last. */
    near?: string;
}

export interface ChosenFile {
    path: string;
    /** How the file is now. Null where there is none yet; else the user has agreed to replace it, if a new one was asked for. */
    state: FileState | null;
    /** What was chosen with it, of the same folder. */
    others?: string[];
}

export interface AskedFile extends FileQuestion {
    answer: (chosen: ChosenFile | undefined) => void;
}

export const useFileQuestion = create<{ asked: AskedFile | undefined }>(() => ({ asked: undefined }));

/** Whether the dialog with this answer is still open. */
export const isAsked = (answer: AskedFile["answer"]): boolean => useFileQuestion.getState().asked?.answer === answer;

/** Has the user choose a file among those of the back end's machine. Nothing for one who stays. */
export function chooseFile(question: FileQuestion): Promise<ChosenFile | undefined> {
    useFileQuestion.getState().asked?.answer(undefined);
    return new Promise((resolve) => {
        const asked: AskedFile = {
            ...question,
            answer(chosen) {
                // A late answer doesn't close the next dialog.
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

/** Has the user choose files and folders of one folder. */
export async function chooseFiles(question: Omit<FileQuestion, "newName" | "takesMany">): Promise<string[] | undefined> {
    const chosen = await chooseFile({ ...question, takesMany: true });
    return chosen && [chosen.path, ...(chosen.others ?? [])];
}
