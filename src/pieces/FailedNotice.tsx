import type { ReactNode } from "react";
import { Icon } from "./Icon.tsx";

/** Stands in the place of a tab's content that could not be had. Its children are the ways on. */
export const FailedNotice = ({ why, children }: { why: string; children?: ReactNode }): ReactNode => (
    <div className="notice" role="alert" data-region="content">
        <p className="failed">
            <Icon name="failed" /> {why}
        </p>
        {children}
    </div>
);
