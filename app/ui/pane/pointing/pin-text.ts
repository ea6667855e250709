import type { WebTabKey } from '../../../../common/desktop/web-tab-record.ts';
import { cutText } from '../../../../common/text/cut-text.ts';

export type Pin = NonNullable<WebTabKey['pick']>;

const longestPath = 80;

/** Points an agent at one element of a page that the person has open. */
export function pinText({
  tab,
  url,
  tag,
  role,
  name,
  text,
  selector,
  box,
  at,
  edge,
  styles,
  source,
  parents,
}: Pin): string {
  const roleText = role && role !== tag ? ` (${role})` : '';
  const nameText = name && name !== text ? ` named ${JSON.stringify(name)}` : '';
  const place = `${box.width}×${box.height} at ${box.x},${box.y}`;
  const lines = [
    `Pinned on ${pageLabel(url)} (tab ${tab}):`,
    [`${tag}${roleText}${nameText}`, text && `page text ${JSON.stringify(text)}`, selector],
    [place, at && `clicked at ${at.x},${at.y}`, edge && `on its ${edge} edge`],
    Object.entries(styles).map(([style, value]) => `${style} ${value}`),
    source && `source ${JSON.stringify(source)}`,
    parents?.length && `inside ${parents.join(' › ')}`,
  ];
  return lines
    .map((line) => (Array.isArray(line) ? line.filter(Boolean).join(' · ') : line))
    .filter(Boolean)
    .join('\n');
}

/** Without a user's name, and without what may sign somebody in. */
export function pageLabel(address: string): string {
  const [, host, path = ''] = /^[a-z][a-z\d+.-]*:\/\/(?:[^/?#@]*@)?([^/?#]+)([^?#]*)/i.exec(address) ?? [];
  return host ? host + (path === '/' ? '' : cutText(path, longestPath)) : 'page';
}
