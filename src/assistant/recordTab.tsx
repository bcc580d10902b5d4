import { lazy } from "react";
import type { RecordSearch } from "../../backend/mcp-audit/activity.ts";
import type { TabKind } from "../tabs/tabKind.ts";

export interface RecordState extends Pick<RecordSearch, "only" | "words"> {
    /** The id of the selected call. */
    chosen?: string;
}

const RecordPage = lazy(() => import("./RecordPage.tsx"));

export const recordTab: TabKind<RecordState> = {
    name: "What it did",
    icon: "record",
    // There is only one such tab, which a command opens.
    beginnings: [],
    restore(stored) {
        const { only, words, chosen } = (stored ?? {}) as Partial<Record<keyof RecordState, unknown>>;
        return {
            only: only === "changes" || only === "refused" ? only : "all",
            words: typeof words === "string" ? words : "",
            ...(typeof chosen === "string" && { chosen }),
        };
    },
    useSigns: () => ({ place: "Assistant" }),
    render: (props) => <RecordPage {...props} />,
};
