/** Instructions for a model that copies files between containers, shares and accounts. */
export const COPY_USER_GUIDE_SECTION = `Copying in storage
- copy_storage_files copies between containers, file shares and accounts. The contents of the files never pass through you.
- Both accounts must be open to you. The user allows each copy in Pelquin's window and sees it in the list of transfers.
- A path that ends with a slash is a folder and includes everything in it.
- Existing files stay as they are unless you ask to replace them. Nothing is deleted at the source.
- Blobs in the archive tier can't be read, so they can't be copied until they have been moved to another tier.`;
