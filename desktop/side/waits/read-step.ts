import type { AgreedFacts, PageFacts } from '../../../common/browser/element-facts.ts';
import { foreignRefText, isSideRef, type SideStep, sideStepActions } from '../../../common/browser/side-request.ts';
import { webSteps } from '../../../common/browser/web-steps.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { boundedText, numberOf, readGiven, refuse } from './read-fields.ts';

const furthest = 100_000;
const longestRef = 26;
const cares = ['shown', 'covered', 'secret-field'] as const;

/** `number`: from 1, as the agent counts its steps. */
export function readStep(given: unknown, number: number): SideStep {
  const label = `Step ${number}`;
  if (!isPlainObject(given)) refuse(`${label} must be an object.`);
  const action = sideStepActions.find((known) => known === given.action);
  if (!action) {
    const shown = firstChars(JSON.stringify(String(given.action)), 40);
    refuse(`${label}: unknown action ${shown} (use ${sideStepActions.join(', ')}).`);
  }
  const point = (value: unknown, name: string) => numberOf(value, `${label} ${name}`, 0, furthest);
  const way = (value: unknown, name: string) => numberOf(value, `${label} ${name}`, -furthest, furthest);
  const ref = (value: unknown, name: string) => refOf(value, label, name);
  const places = readGiven<Pick<SideStep, 'ref' | 'x' | 'y' | 'toRef' | 'toX' | 'toY'>>(given, {
    ref,
    x: point,
    y: point,
    toRef: ref,
    toX: point,
    toY: point,
  });
  checkPlaces({ action, ...places }, label);
  const rest = readGiven<Omit<SideStep, 'action' | keyof typeof places>>(given, {
    named: (value) =>
      value === 'words' || value === 'place' ? value : refuse(`${label} named must be words or place.`),
    value: (value, name) => boundedText(value, `${label} ${name}`, 0, 20_000),
    secret: (value) => secretOf(value, label),
    values(value, name) {
      if (!Array.isArray(value) || value.length > 50) refuse(`${label} values must be a list of up to 50 texts.`);
      return value.map((one, index) => boundedText(one, `${label} ${name}[${index}]`, 0, 500));
    },
    key: (value, name) => boundedText(value, `${label} ${name}`, 1, 40),
    dx: way,
    dy: way,
    expect: (value) => factsOf(value, label),
    judgedOn: (value) => pageOf(value, label),
    asks: (value, name) => boundedText(value, `${label} ${name}`, 0, 1000),
  });
  const step: SideStep = { action, ...places, ...rest };
  checkNeeds(step, label);
  return step;
}

function refOf(value: unknown, label: string, name: string): string {
  const ref = boundedText(value, `${label} ${name}`, 0, longestRef);
  return isSideRef(ref) ? ref : refuse(`${label}: ${name} ${foreignRefText(ref)}`);
}

/** From the runtime, as the page gave them to it. */
function factsOf(value: unknown, label: string): AgreedFacts {
  return isPlainObject(value) ? value : refuse(`${label} expect must be { role, name }.`);
}

function pageOf(value: unknown, label: string): PageFacts {
  const { address, loadedAt }: JsonObject = isPlainObject(value) ? value : {};
  if (typeof address === 'string' && typeof loadedAt === 'number') return { address, loadedAt };
  refuse(`${label} judgedOn must be { address, loadedAt }.`);
}

function secretOf(value: unknown, label: string): SideStep['secret'] {
  const { host, formHosts, care }: JsonObject = isPlainObject(value) ? value : {};
  const known = cares.find((one) => one === care);
  if (typeof host !== 'string' || !Array.isArray(formHosts) || !known)
    refuse(`${label} secret must be { host, formHosts, care }.`);
  return { host, formHosts: formHosts.map(String), care: known };
}

function checkPlaces({ action, x, y, toRef, toX, toY }: SideStep, label: string): void {
  if ((x === undefined) !== (y === undefined)) refuse(`${label}: give both x and y.`);
  if ((toX === undefined) !== (toY === undefined)) refuse(`${label}: give both toX and toY.`);
  if (action === 'drag' && toRef === undefined && toX === undefined) {
    refuse(`${label}: drag needs a place to let go: toRef, or toX and toY.`);
  }
  if (action !== 'drag' && (toRef !== undefined || toX !== undefined)) {
    refuse(`${label}: toRef, toX and toY belong to drag.`);
  }
  if (toRef !== undefined && toX !== undefined) {
    refuse(`${label}: let go at toRef (its centre) or at the page point toX and toY, not both.`);
  }
}

function checkNeeds({ action, ref, x, value, values = [], key, secret }: SideStep, label: string): void {
  const { needs } = webSteps[action];
  if (needs === 'place' && ref === undefined && x === undefined) {
    refuse(`${label}: ${action} needs a ref or x and y.`);
  }
  if ((needs === 'element' || secret) && ref === undefined) refuse(`${label}: ${action} needs a ref.`);
  if (action === 'fill' && value === undefined) refuse(`${label}: fill needs a value ('' empties the field).`);
  if (action === 'type' && !value) refuse(`${label}: type needs a value.`);
  if (action === 'press' && key === undefined) {
    refuse(`${label}: press needs a key (for example Enter, Tab, Escape, ArrowDown, Control+A).`);
  }
  if (action === 'select' && value === undefined && values.length === 0) {
    refuse(`${label}: select needs a value or values.`);
  }
}
