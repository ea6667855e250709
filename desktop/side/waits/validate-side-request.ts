import { type SideRequest, type SideWait, sideActions } from '../../../common/browser/side-request.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { type MotionStyle, motionStyles } from '../../../common/pointer/timed-point.ts';
import { isSpaceKey, isWebTabId } from '../../../common/records/side-tabs.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { boundedText, flagOf, numberOf, Refusal, readGiven, refuse, wholeOf } from './read-fields.ts';
import { readStep } from './read-step.ts';

const mostSteps = 20;
const mostSites = 500;
const furthest = 100_000;

/** The request with nothing in it but what it may hold, or what is wrong with it, in words for the agent. */
export function validateSideRequest(given: unknown): { request: SideRequest } | { error: string } {
  try {
    if (!isPlainObject(given)) refuse('The call must be an object.');
    const action = sideActions.find((known) => known === given.action);
    if (!action) refuse(`Unknown side-browser action (use ${sideActions.join(', ')}).`);
    const request = { action, agent: readAgent(given.agent), ...readRest(given) };
    checkNeeds(request);
    return { request };
  } catch (error) {
    if (error instanceof Refusal) return { error: error.message };
    throw error;
  }
}

const readRest = (given: JsonObject) =>
  readGiven<Omit<SideRequest, 'action' | 'agent'>>(given, {
    tab(value, label) {
      const tab = boundedText(value, label, 0, 84);
      const text = `There is no side-browser tab ${JSON.stringify(tab)} – list the tabs (action tabs).`;
      return isWebTabId(tab) ? tab : refuse(text);
    },
    stays: flagOf,
    space(value, label) {
      const space = boundedText(value, label, 0, 140);
      const shown = firstChars(JSON.stringify(space), 80);
      return isSpaceKey(space)
        ? space
        : refuse(`There is no browser space ${shown} (global, chat:<id> or agent:<id>).`);
    },
    url: (value, label) => boundedText(value, label, 1, 8192),
    newTab: flagOf,
    show: flagOf,
    chat: (value, label) => boundedText(value, label, 1, 128),
    query: (value, label) => boundedText(value, label, 1, 200),
    forStep: flagOf,
    full: flagOf,
    ref: (value, label) => boundedText(value, label, 1, 24),
    allowed: (value, label) => boundedText(value, label, 1, 400),
    expression: (value, label) => boundedText(value, label, 1, 20_000),
    pattern: (value, label) => boundedText(value, label, 0, 200) || undefined,
    errorsOnly: flagOf,
    limit: (value, label) => wholeOf(value, label, 1, 300),
    requestId(value, label) {
      const id = boundedText(value, label, 1, 120);
      return /^[\w.~-]+$/.test(id) ? id : refuse('requestId is not a request id from the network list.');
    },
    pace: (value) =>
      typeof value === 'number' && value > 0 && value < Infinity ? value : refuse('pace must be a positive number.'),
    motion: readMotion,
    maxEdge: (value, label) => wholeOf(value, label, 64, 4096),
    masked: (value) =>
      Array.isArray(value) && value.every((text) => typeof text === 'string') ? value : refuse('masked must be texts.'),
    region: readRegion,
    wait: readWait,
    web: readWeb,
    steps(value) {
      if (!Array.isArray(value)) refuse('steps must be a list.');
      if (value.length > mostSteps) refuse(`At most ${mostSteps} steps per call.`);
      return value.map((step, index) => readStep(step, index + 1));
    },
  });

function readAgent(agent: unknown): SideRequest['agent'] {
  if (!isPlainObject(agent)) refuse('The call names no agent.');
  const id = boundedText(agent.id, 'agent.id', 1, 120);
  if (!/^[\w.:-]+$/.test(id)) refuse('agent.id has characters an id never has.');
  const name = oneLine(boundedText(agent.name, 'agent.name', 1, 120));
  const part = agent.part === undefined ? undefined : boundedText(agent.part, 'agent.part', 1, 120);
  return { id, name: name || refuse('agent.name is empty.'), ...(part !== undefined && { part }) };
}

function readMotion(value: unknown): MotionStyle {
  return motionStyles.find((style) => style === value) ?? refuse('motion must be instant, glide or human.');
}

function readRegion(value: unknown): SideRequest['region'] {
  if (!isPlainObject(value)) refuse('region must be an object with x, y, width and height.');
  const side = (name: string, least: number) => {
    const label = `region.${name}`;
    return value[name] === undefined ? refuse(`${label} is missing.`) : numberOf(value[name], label, least, furthest);
  };
  return { x: side('x', 0), y: side('y', 0), width: side('width', 1), height: side('height', 1) };
}

function readWait(value: unknown): SideWait {
  if (!isPlainObject(value)) refuse('wait must be an object (text, gone, url, change, idle, timeoutMs).');
  const text = (most: number) => (member: unknown, name: string) => boundedText(member, `wait.${name}`, 1, most);
  const flag = (member: unknown, name: string) => flagOf(member, `wait.${name}`);
  return readGiven<SideWait>(value, {
    text: text(500),
    gone: text(500),
    url: text(2048),
    change: flag,
    idle: flag,
    cancel: flag,
    timeoutMs: (member, name) => wholeOf(member, `wait.${name}`, 0, 30_000),
  });
}

function readWeb(value: unknown): SideRequest['web'] {
  const { sites, hosts = [] } = isPlainObject(value) ? value : {};
  const read = (names: unknown, field: 'sites' | 'hosts') => {
    if (!Array.isArray(names) || names.length > mostSites)
      return refuse(`web must be { ${field}: up to ${mostSites} host names }.`);
    return names.map((name: unknown, index) => {
      const host = boundedText(name, `web.${field}[${index}]`, 1, 253);
      return /^[a-z\d.:-]+$/.test(host) ? host : refuse(`web.${field} holds something that is no host name.`);
    });
  };
  return { sites: read(sites, 'sites'), hosts: read(hosts, 'hosts') };
}

function checkNeeds({ action, url, tab, query, ref, steps = [], expression, wait = {} }: SideRequest): void {
  if (action === 'open' && !url) refuse('open needs a url.');
  if (action === 'close' && !tab) refuse('close needs the tab to close.');
  if (action === 'find' && !query) refuse('find needs a query (words of the role, name or value).');
  if (action === 'field' && !ref) refuse('field needs the ref of the field.');
  if (action === 'act' && steps.length === 0) refuse('act needs at least one step.');
  if (action === 'describe' && steps.length !== 1) refuse('describe needs exactly one step.');
  if (action === 'eval' && !expression) refuse('eval needs an expression.');
  const { cancel, text, gone, url: address, change, idle } = wait;
  if (action === 'wait' && ![cancel, text, gone, address, change, idle].some(Boolean)) {
    refuse('wait needs text, gone, url, change or idle.');
  }
}
