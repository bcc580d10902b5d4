/*
 * Runs one MySQL view through the layout step, which swaps quoted parts for placeholders before
 * formatting and puts them back afterwards.
 */
import { expect, test } from "vitest";
import type { View } from "../metaInfo/schemaModel.ts";
import { shownTexts } from "./shownTexts.ts";

test("a view's long line is split at its clauses, never inside a name or a string", () => {
    // This has to be one line of more than 80 characters, since shorter ones are returned unsplit.
    const definition =
        "create view v as select `a`.`select` AS `select`,'x  or (y' AS `from where` from `order by` `a` where `a`.`set` = 'it\\'s; or'";
    const view: View = {
        kind: "view",
        schema: "",
        name: "v",
        signature: "",
        comment: "",
        options: {},
        needs: [],
        columns: [],
        indexes: [],
        definition,
    };
    const [now, afterwards] = shownTexts("mysql", view, view);
    expect(afterwards).toBe(now);
    // The pattern also consumes the spaces around each line break, so indentation isn't checked.
    expect(now.split(/\s*\n\s*/)).toEqual([
        "create view v as",
        "SELECT `a`.`select` AS `select`,'x  or (y' AS `from where`",
        "FROM `order by` `a`",
        "WHERE",
        "`a`.`set` = 'it\\'s; or';",
    ]);
});
