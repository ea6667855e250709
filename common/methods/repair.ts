export const repairMethods = {};
