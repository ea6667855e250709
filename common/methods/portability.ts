export const portabilityMethods = {};
