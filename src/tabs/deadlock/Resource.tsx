/*
 * Shows one resource of a deadlock as a box with its name and kind, marked with the key by which
 * arrowsIn finds it.
 */
import type { ReactNode } from "react";
import type { PictureResource } from "../../deadlock/picture.ts";
import { Name } from "./Name.tsx";

export function Resource({ resource: { key, name, kind } }: { resource: PictureResource }): ReactNode {
    return (
        <article className="resource" data-box={key}>
            <h3>
                <Name>{name}</Name>
            </h3>
            <p>
                <Name>{kind}</Name>
            </p>
        </article>
    );
}
