export const feedbackMethods = {};
