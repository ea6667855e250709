export const appVersion = '0.3.44';
