import { expect, test } from "vitest";
import { PlPgSqlParser } from "./generated/PlPgSqlParser.ts";

const atn = PlPgSqlParser._ATN;
const rule = (name: string) => atn.ruleToStartState[PlPgSqlParser.ruleNames.indexOf(name)]!;

test("the grammar is whole", () => {
    expect([PlPgSqlParser.ruleNames.length, atn.states.length]).toEqual([724, 10548]);
    expect(rule("stmt").transitions[0]!.target.transitions).toHaveLength(124);
});

test.for([
    ["unreserved_keyword", 327],
    ["col_name_keyword", 63],
    ["type_func_name_keyword", 23],
    ["reserved_keyword", 78],
    ["bare_label_keyword", 452],
    ["colid", 394],
    ["type_function_name", 354],
    ["nonreservedword", 417],
    ["colLabel", 496],
    ["bareColLabel", 456],
    ["rolespec", 419],
] as const)("%s begins with %i tokens", ([name, count]) => {
    expect(atn.nextTokens(rule(name)).length).toBe(count);
});
