/**
 * Lets the type checker accept imports of style sheets without knowing their contents.
 */
declare module "*.css";
