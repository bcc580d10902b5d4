/*
 * Creates the window's client for sending access list requests to the back end.
 */
import { S8_CHANNELS, type LakeRequests } from "../../../backend/azure-storage/hns/requests.ts";
import { backend } from "../../backend/index.ts";

export const lakeRequests = backend.client<LakeRequests>(S8_CHANNELS);
