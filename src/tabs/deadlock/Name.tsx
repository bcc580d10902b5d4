import { Fragment, type ReactNode } from "react";

/** A name without blanks, which breaks behind its dots and the like before it breaks anywhere else. */
export const Name = ({ children }: { children: string }): ReactNode =>
    children.split(/(?<=[.:_])/).map((part, index) => (
        <Fragment key={index}>
            {part}
            <wbr />
        </Fragment>
    ));
