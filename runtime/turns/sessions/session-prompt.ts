import { atOnce } from '../../../machine/in-turns.ts';
import type { SystemPrompt } from '../../engines/contract/engine-request.ts';
import { joinSections } from '../../prompts/sections/prompt.ts';
import type { EngineSession } from '../../storage/runs/engine-session-store.ts';
import type { ToolOffer } from '../../tools/offer/tool-offer.ts';
import { attemptPrompt } from '../input/attempt-prompt.ts';
import type { AttemptContext } from './attempt-context.ts';
import { promptKeyOf, stableChanges, textsByName, volatileChanges } from './prompt-changes.ts';
import {
  readSessionStart,
  readVolatileSent,
  reofferTools,
  type SessionStart,
  type VolatileSent,
} from './session-records.ts';

interface SessionPrompt {
  system: SystemPrompt;
  offer: ToolOffer;
  /** What the session counts as having begun with. */
  start: SessionStart;
  /** What it has been told once this turn is through. */
  sent: VolatileSent;
  /** What it had been told before. */
  told?: VolatileSent;
  tellsOfStable: boolean;
}

/** A session that goes on keeps the stable prompt and the tools it began with, and reads of the changes. */
export function sessionPrompt(context: AttemptContext, session: EngineSession | undefined): SessionPrompt {
  const { services, turn, prompt, key } = context;
  const promptKey = promptKeyOf(prompt.stable, context.offer.names);
  const began = readSessionStart(services.kv, key, session?.promptKey);
  const kept = began?.key === promptKey ? undefined : began;
  const offer = kept ? reofferTools(services, kept) : context.offer;
  const isSameOffer = offer.names.join() === context.offer.names.join();
  const { stableSections } = isSameOffer ? prompt : atOnce(attemptPrompt(services, turn, offer.names));

  const told = readVolatileSent(services.kv, key, session?.ref);
  const isNewToIt = !session || (!began && session.promptKey === promptKey);
  const known = isNewToIt ? textsByName(stableSections) : (told?.stable ?? textsByName(began?.sections ?? []));
  const stable = stableChanges(stableSections, known);
  const volatile = volatileChanges(prompt.sections, told?.sections);
  return {
    system: {
      stable: kept ? joinSections(kept.sections) : prompt.stable,
      volatile: [stable.text, volatile.text].filter(Boolean).join('\n\n'),
    },
    offer,
    start: began ?? {
      key: promptKey,
      native: offer.native.map(({ name }) => name),
      hub: offer.hub,
      sections: stableSections,
    },
    sent: { sections: volatile.sections, stable: stable.stable },
    told,
    tellsOfStable: Boolean(stable.text),
  };
}
