/** Windows device names, and the folder of the sign-ins that this PC's companies share. */
const reservedNames = /^(con|prn|aux|nul|com\d|lpt\d|logins)$/;

/** The name of a company's folder. */
export function isCompanyId(name: unknown): name is string {
  return typeof name === 'string' && /^[a-z0-9][a-z0-9-]{0,39}$/.test(name) && !reservedNames.test(name);
}
