import { isValidZone } from '../../../common/time/zone.ts';

/** The names that Windows programs write, in lower case. */
const windowsZones = new Map([
  ['w. europe standard time', 'Europe/Berlin'],
  ['central europe standard time', 'Europe/Budapest'],
  ['central european standard time', 'Europe/Warsaw'],
  ['romance standard time', 'Europe/Paris'],
  ['gmt standard time', 'Europe/London'],
  ['greenwich standard time', 'Atlantic/Reykjavik'],
  ['e. europe standard time', 'Europe/Chisinau'],
  ['fle standard time', 'Europe/Kiev'],
  ['gtb standard time', 'Europe/Bucharest'],
  ['russian standard time', 'Europe/Moscow'],
  ['turkey standard time', 'Europe/Istanbul'],
  ['eastern standard time', 'America/New_York'],
  ['central standard time', 'America/Chicago'],
  ['mountain standard time', 'America/Denver'],
  ['pacific standard time', 'America/Los_Angeles'],
  ['india standard time', 'Asia/Kolkata'],
  ['china standard time', 'Asia/Shanghai'],
  ['tokyo standard time', 'Asia/Tokyo'],
  ['aus eastern standard time', 'Australia/Sydney'],
  ['utc', 'UTC'],
  ['coordinated universal time', 'UTC'],
]);

/** For names such as "(UTC+01:00) Amsterdam, Berlin, Bern"; the first match counts. */
const cities: [RegExp, string][] = [
  [/\b(berlin|vienna|wien|amsterdam|bern|rome?|stockholm)\b/i, 'Europe/Berlin'],
  [/\b(brussels|paris|madrid|copenhagen)\b/i, 'Europe/Paris'],
  [/\b(london|dublin|lisbon)\b/i, 'Europe/London'],
  [/\b(prague|budapest|belgrade)\b/i, 'Europe/Budapest'],
  [/\beastern time\b/i, 'America/New_York'],
  [/\bcentral time\b/i, 'America/Chicago'],
  [/\bmountain time\b/i, 'America/Denver'],
  [/\bpacific time\b/i, 'America/Los_Angeles'],
];

const tails = [/[A-Z][A-Za-z]+\/[\w+-]+$/, /[A-Z][A-Za-z]+\/[\w+-]+\/[\w+-]+$/];
const maxName = 200;

/**
 * The time zone that a calendar text names. Its VTIMEZONE parts are not read: the name alone tells. Some programs put
 * their own in front: "/vendor/2025/Europe/Berlin".
 */
export function tzidZone(tzid: string | undefined, fallback: string): string {
  const name = (tzid ?? '').trim().replace(/^"|"$/g, '');
  if (!name || name.length > maxName) return fallback;
  const known = [name, ...tails.map((tail) => tail.exec(name)?.[0])].find(isValidZone);
  return known ?? windowsZones.get(name.toLowerCase()) ?? cities.find(([city]) => city.test(name))?.[1] ?? fallback;
}
