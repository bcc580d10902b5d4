import type { ReactNode } from "react";
import { Icon } from "./Icon.tsx";

/** Replaces a tab's content that couldn't be loaded. The children are buttons for what to do next. */
export const FailedNotice = ({ why, children }: { why: string; children?: ReactNode }): ReactNode => (
    <div className="notice" role="alert" data-region="content">
        <p className="failed">
            <Icon name="failed" /> {why}
        </p>
        {children}
    </div>
);
