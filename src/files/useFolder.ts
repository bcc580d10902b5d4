import { useCallback, useEffect, useRef, useState } from "react";
import type { Folder } from "../../backend/files/requests.ts";
import { fileRequests } from "./fileRequests.ts";

export interface OpenFolder {
    folder: Folder | undefined;
    /** Why the last requested folder can't be shown. The previous one stays. */
    problem: string | undefined;
    /** Shows a folder, or the folder of a file. Resolves when it is shown, or with false if that isn't possible. */
    go: (path: string) => Promise<boolean>;
    setProblem: (problem: string | undefined) => void;
}

/** The current folder of a dialog. It starts at `near`, or else where the user last chose a file, or in the home folder. */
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
