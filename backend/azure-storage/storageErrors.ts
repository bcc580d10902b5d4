export { storageError, StorageRefusal, type StorageError, type StorageErrorCategory } from "../azure-environments/storageErrors.ts";
