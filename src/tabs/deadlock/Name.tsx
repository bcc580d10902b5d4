import { Fragment, type ReactNode } from "react";

/** A name without spaces. It breaks after dots and similar characters before it breaks anywhere else. */
export const Name = ({ children }: { children: string }): ReactNode =>
    children.split(/(?<=[.:_])/).map((part, index) => (
        <Fragment key={index}>
            {part}
            <wbr />
        </Fragment>
    ));
