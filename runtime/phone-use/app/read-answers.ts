import { eachField } from '../../../common/columns.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { PhoneNode, PhonePicture, PhoneSize, PhoneState, PhoneTree } from '../phone-records.ts';
import { boxOf, screenSizeOf, withoutPassword } from '../screen/read-ui-dump.ts';
import { renderScreen } from '../screen/render-screen.ts';

const mostNodes = 3000;
/** What is written in a field may be sent, and the person reads all of it before. */
const longestText = 20_000;
const flags = [
  'clickable',
  'scrollable',
  'checkable',
  'checked',
  'focused',
  'selected',
  'password',
  'enabled',
] as const;

export function readPicture(serial: string, answer: JsonObject): PhonePicture {
  const data = asText(answer.data);
  if (!data) throwUnavailable('The phone sent no screenshot (it needs Android 11 or newer).');
  const { width, height } = sizeIn(answer);
  const shown = sizeIn(asObject(answer.screen));
  const screen = { width: shown.width || width, height: shown.height || height };
  const scale = width > 0 ? screen.width / width : 1;
  const mime = asText(answer.mime) || 'image/jpeg';
  return { serial, data: Buffer.from(data, 'base64'), mime, width, height, scale, screen };
}

type FrontApp = NonNullable<PhoneState['front']>;

export function readState(serial: string, answer: JsonObject): PhoneState {
  const { interactive, locked, biometric, wrote } = answer;
  if (typeof interactive !== 'boolean' || typeof locked !== 'boolean' || typeof biometric !== 'boolean') {
    throwUnavailable('The phone did not report its screen state.');
  }
  const [pkg, title] = [answer.pkg, answer.title].map((text) => firstChars(asText(text), 200));
  const front = pkg ? eachField<FrontApp>({ pkg, title: title || undefined }) : undefined;
  return eachField<PhoneState>({ serial, interactive, locked, biometric, wrote: wrote === true || undefined, front });
}

export function readTree(serial: string, answer: JsonObject): PhoneTree {
  const sent = Array.isArray(answer.nodes) ? answer.nodes.slice(0, mostNodes) : [];
  const nodes = sent.map((node, index) => readNode(asObject(node), index));
  const told = sizeIn(asObject(answer.screen));
  return { serial, ...renderScreen(nodes), nodes, screen: told.width > 0 ? told : screenSizeOf(nodes) };
}

/** What the person did between Start and Stop. Whoever stores it checks it further. */
export function readRecorded(answer: JsonObject) {
  const screen = asObject(answer.screen);
  const [w, h, density] = [screen.w, screen.h, screen.density].map((value) => wholeOf(value));
  const rotation = Number.isInteger(screen.rotation) ? Number(screen.rotation) : undefined;
  return {
    screen: { w: w ?? 0, h: h ?? 0, ...(rotation !== undefined && { rotation }), ...(density && { density }) },
    app: firstChars(asText(answer.pkg), 200),
    ...(answer.locked === true && { locked: true as const }),
    elements: asObjects(answer.elements),
    strokes: asObjects(answer.strokes).map(({ t, d, p }) => ({
      t: asNumber(t) ?? 0,
      d: asNumber(d) ?? 0,
      p: inFours(Array.isArray(p) ? p : []),
    })),
    clickables: Array.isArray(answer.clickables) ? answer.clickables : [],
    changed: answer.changed === true,
  };
}

/** The app sends the points of a stroke as one list. */
function inFours(flat: unknown[]): unknown[][] {
  return Array.from({ length: Math.floor(flat.length / 4) }, (_, at) => flat.slice(at * 4, at * 4 + 4));
}

function readNode(sent: JsonObject, index: number): PhoneNode {
  const { parent, depth, bounds } = sent;
  const text = (name: string, max: number) => firstChars(asText(sent[name]), max) || undefined;
  const node: PhoneNode = {
    index,
    depth: wholeOf(depth) ?? 0,
    parent: Number.isInteger(parent) && Number(parent) >= 0 && Number(parent) < index ? Number(parent) : -1,
    text: text('text', longestText),
    desc: text('desc', 300),
    id: text('id', 200),
    cls: text('cls', 80),
    pkg: text('pkg', 200),
  };
  if (Array.isArray(bounds) && bounds.length === 4 && bounds.every(Number.isFinite)) node.bounds = boxOf(bounds);
  for (const flag of flags) if (typeof sent[flag] === 'boolean') node[flag] = sent[flag];
  return withoutPassword(node);
}

function sizeIn({ width, height }: JsonObject): PhoneSize {
  return { width: wholeOf(width) ?? 0, height: wholeOf(height) ?? 0 };
}

function wholeOf(value: unknown): number | undefined {
  const number = asNumber(value);
  return number === undefined ? undefined : Math.max(0, Math.round(number));
}
