/*
 * Builds the typed client that sends property requests to the backend.
 */
import { PROPERTY_CHANNELS, type PropertyRequests } from "../../../backend/azure-storage/properties/requests.ts";
import { backend } from "../../backend/index.ts";

export const propertyRequests = backend.client<PropertyRequests>(PROPERTY_CHANNELS);
