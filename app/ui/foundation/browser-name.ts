const known = { Edg: 'Edge', OPR: 'Opera', Firefox: 'Firefox', Chrome: 'Chrome', Safari: 'Safari' };

/** As the list of devices calls it. */
export function browserName(): string {
  return Object.entries(known).find(([mark]) => navigator.userAgent.includes(`${mark}/`))?.[1] ?? 'Browser';
}
