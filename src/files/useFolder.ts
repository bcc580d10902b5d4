import { useCallback, useEffect, useRef, useState } from "react";
import type { Folder } from "../../backend/files/requests.ts";
import { fileRequests } from "./fileRequests.ts";

export interface OpenFolder {
    folder: Folder | undefined;
    /** Why the folder asked for last can't be shown; the one before stays. */
    problem: string | undefined;
    /** Shows a folder, or that of a file. Settles when it is there, with false when it can't be shown. */
    go: (path: string) => Promise<boolean>;
    setProblem: (problem: string | undefined) => void;
}

/** The folder that a dialog shows. Begins at `near`, else where a file was chosen last, else at home. */
export function useFolder(near: string | undefined): OpenFolder {
    const [folder, setFolder] = useState<Folder>();
    const [problem, setProblem] = useState<string>();
    const latest = useRef("");
    const hasChosen = useRef(false);

    const show = useCallback(async (path: string): Promise<boolean> => {
        latest.current = path;
        try {
            const found = await fileRequests.list(path);
            if (latest.current === path) {
                setFolder(found);
                setProblem(undefined);
            }
            return true;
        } catch (error) {
            if (latest.current === path) {
                setProblem((error as Error).message);
            }
            return false;
        }
    }, []);
    const go = useCallback(
        (path: string) => {
            hasChosen.current = true;
            return show(path);
        },
        [show],
    );

    useEffect(() => {
        const begin = async (): Promise<void> => {
            const places = await fileRequests.places();
            const last = places.find(({ kind }) => kind === "recent")?.path;
            for (const path of [near, last, "~"]) {
                if (hasChosen.current || (path !== undefined && (await show(path)))) {
                    return;
                }
            }
        };
        begin().catch((error: unknown) => setProblem((error as Error).message));
    }, [near, show]);

    return { folder, problem, go, setProblem };
}
