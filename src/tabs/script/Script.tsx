import type { ReactNode } from "react";
import type { TabProps } from "../tabKind.ts";
import { ScriptStatus } from "./ScriptStatus.tsx";
import { ScriptText } from "./ScriptText.tsx";
import type { ScriptState } from "./scriptTab.tsx";

export default function Script(props: TabProps<ScriptState>): ReactNode {
    return (
        <div className="script">
            <ScriptText {...props} />
            <ScriptStatus {...props} />
        </div>
    );
}
