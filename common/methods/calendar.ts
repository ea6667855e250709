export const calendarMethods = {};
