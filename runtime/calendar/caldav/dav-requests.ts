import { utcStamp } from '../ics/ics-time.ts';

const declaration = '<?xml version="1.0" encoding="utf-8"?>';
const namespaces = 'xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"';

function propfind(...names: string[]): string {
  const properties = names.map((name) => `<${name}/>`).join('');
  return `${declaration}<d:propfind ${namespaces}><d:prop>${properties}</d:prop></d:propfind>`;
}

export const principalRequest = propfind('d:current-user-principal');

export const homeRequest = propfind(
  'c:calendar-home-set',
  'c:calendar-user-address-set',
  'c:schedule-default-calendar-URL',
);

export const calendarsRequest = propfind(
  'd:resourcetype',
  'd:displayname',
  'c:supported-calendar-component-set',
  'd:current-user-privilege-set',
);

/** Every event that touches the window, with its text. */
export function eventsRequest(from: number, to: number): string {
  const range = `<c:time-range start="${utcStamp(from)}" end="${utcStamp(to)}"/>`;
  const events = `<c:comp-filter name="VCALENDAR"><c:comp-filter name="VEVENT">${range}</c:comp-filter></c:comp-filter>`;
  const wanted = '<d:prop><d:getetag/><c:calendar-data/></d:prop>';
  return `${declaration}<c:calendar-query ${namespaces}>${wanted}<c:filter>${events}</c:filter></c:calendar-query>`;
}
