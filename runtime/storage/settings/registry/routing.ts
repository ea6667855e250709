import {
  canBeOff,
  isModelName,
  type ModelUse,
  modelUses,
  modelUseTexts,
} from '../../../../common/models/model-uses.ts';
import { costModes } from '../../../../common/settings/choices.ts';
import { asBeforeFreely, asBeforeUnless, choice, expecting, section, text, toggle } from './builders.ts';
import type { KeyDefinition } from './definitions.ts';

const aModel = 'a model "<connection>:<model>"';
const autoOrModel = (namedBy: string) =>
  `"auto" (the app takes what is connected; Settings › Models and ${namedBy} name that model) or ${aModel}`;
const listed = autoOrModel('ot call models.uses');
const shownInStatus = autoOrModel('the tool app.status');
const orOff = ', or "off"';
const orLocal = ', or "local" (this PC)';

const allowedTexts: Record<ModelUse, string> = {
  work: `"auto" (the app takes what your plans, API keys and local servers offer; Settings › Models and ot call models.uses name that model), ${aModel} (a connection of the section providers, also with a name its server does not list; ot call models.list lists the rest), or a plan such as "codex" (its best model for each turn)`,
  decision: shownInStatus,
  voice: `${listed}, or "local" (calls on this PC's speech)`,
  stt: listed + orOff,
  tts: listed + orOff + orLocal,
  speech: `"auto" (speaks with what Text to speech takes) or ${aModel}${orOff}${orLocal}`,
  image: `${listed}${orOff}, or "codex" (the ChatGPT plan)`,
  video: listed + orOff,
  music: listed + orOff,
  sound: listed + orOff,
  embeddings: shownInStatus + orOff + orLocal,
};

function routingUse(use: ModelUse): KeyDefinition<ModelUse> {
  const { label, description } = modelUseTexts[use];
  return text(use, asBeforeFreely, `${label} – ${description.replace(/^./, (first) => first.toLowerCase())}`, 200, {
    allowed: allowedTexts[use],
    default: 'auto',
    check: expecting(
      canBeOff(use) ? `"auto", "off" or ${aModel}` : `"auto" or ${aModel}`,
      (value) => isModelName(value) && (value !== 'off' || canBeOff(use)),
    ),
  });
}

export const routing = section({
  key: 'routing',
  title: 'Models – which model does what, and what it may cost',
  keys: [
    choice(
      'costMode',
      asBeforeFreely,
      'What counts when the app picks a model: economy = low cost, best = quality, balanced = both',
      costModes,
      'balanced',
    ),
    toggle(
      'allowPaidFallback',
      asBeforeUnless('money', (value) => value === true),
      'Paid use: let work go on at extra cost, such as over an API key, when no plan has quota left; false = it waits',
      false,
    ),
    ...modelUses.map(routingUse),
  ],
});
