/** Instructions for a model that works with the access control lists of a Data Lake. */
export const ADLS_USER_GUIDE_SECTION = `Data Lakes (accounts with a hierarchical namespace)
- Folders are real there: they exist without files, are renamed at once, and have access lists, as files do.
- An entry says for a user, a group, the mask or all others what is allowed: "rwx", with a hyphen for what isn't. "r-x" lets somebody list a folder and go through it.
- Users and groups go by their object id at Microsoft Entra. Without an id the owner and the owning group are meant.
- To read a file somebody needs "r" on it and "x" on every folder above it.
- Default entries of a folder are what new things in it begin with; what is there already doesn't change with them.
- The mask limits what named users and all groups can do, whatever their entries say.`;
