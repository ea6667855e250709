import type { PagePath } from '../../../common/browser/agent-view.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

/** A document of the page, as its accessibility tree was read. */
export interface ReadDocument {
  session: DevtoolsSession;
  frame: string;
  page: PagePath;
  /** What the browser told so far. */
  nodes: Map<string, PageNode>;
}

/** What the browser says of an element to those who can't see it. */
export interface PageNode {
  id: string;
  of: ReadDocument;
  /** The number of its element. */
  element?: number;
  isIgnored: boolean;
  role: string;
  name: string;
  value: string;
  properties: ReadonlyMap<string, unknown>;
  childIds: string[];
  /** Nothing until they were read. */
  children?: PageNode[];
  /** What stands there is for nobody. */
  isSecret?: true;
  /** Of a frame whose page is closed to the agent: its site. */
  closedSite?: string;
}

const otherRoles = new Map([
  ['menulistoption', 'option'],
  ['menulistpopup', 'none'],
  ['image', 'img'],
  ['textfield', 'textbox'],
]);

export function readNode(raw: JsonObject, of: ReadDocument): PageNode {
  const valueIn = (field: unknown) => asObject(field).value;
  const role = asText(valueIn(raw.role)).toLowerCase();
  const value = valueIn(raw.value);
  return {
    id: asText(raw.nodeId),
    of,
    ...(typeof raw.backendDOMNodeId === 'number' && { element: raw.backendDOMNodeId }),
    isIgnored: raw.ignored === true,
    role: otherRoles.get(role) ?? role,
    name: asText(valueIn(raw.name)),
    value: typeof value === 'number' ? String(value) : asText(value),
    properties: new Map(asObjects(raw.properties).map(({ name, value: one }) => [asText(name), valueIn(one)])),
    childIds: Array.isArray(raw.childIds) ? raw.childIds.map(String) : [],
  };
}

export function refOf({ element, of }: PageNode): string {
  return element === undefined ? '' : `${of.session.name}s${element}`;
}
