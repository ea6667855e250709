export const splitMethods = {};
