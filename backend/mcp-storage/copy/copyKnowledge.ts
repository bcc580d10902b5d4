/** Instructions for a model that copies files between containers, shares and accounts. */
export const COPY_USER_GUIDE_SECTION = `Copying in storage
- copy_storage_files copies between containers, file shares and accounts. The files don't pass through you, and never through an answer.
- Both accounts must be open to you; the user allows each copy in Pelquin's window, and sees it in the list of transfers.
- A path that ends with a slash is a folder and stands for all that lies in it.
- What is there already stays unless you ask to replace it. Nothing is deleted at the source.
- Blobs in the archive tier can't be read, so they can't be copied until they are brought out of it.`;
