/** Instructions for a model that works with the access control lists of a Data Lake. */
export const ADLS_USER_GUIDE_SECTION = `Data Lakes (accounts with a hierarchical namespace)
- Folders are real there: they exist without files, can be renamed in one step, and have access lists, as files do.
- An entry defines the rights of a user, a group, the mask or all others: "rwx", with a hyphen for each missing right. "r-x" allows listing a folder and passing through it.
- Users and groups are given by their object id in Microsoft Entra. Entries without an id mean the owner and the owning group.
- Reading a file requires "r" on the file and "x" on every folder above it.
- New files and folders start with the default entries of their folder. Changing these doesn't affect what already exists.
- The mask limits the rights of named users and all groups, whatever their entries say.`;
