import type { Ability, AbilityId } from '../../../common/records/ability.ts';
import { ifBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { abilityFacts } from './ability-facts.ts';
import { abilitiesOf } from './ability-rules.ts';

const withoutMedia: AbilityId[] = ['see-images', 'see-video', 'use-web', 'use-pc'];

/** What the company can do right now beyond chatting. It writes nothing and starts no download. */
export function abilitiesReport(services: Services): Ability[] {
  const abilities = abilitiesOf(abilityFacts(services, process.platform));
  if (ifBuilt(services.stt)) return abilities;
  // Advice to get a key would lead nowhere while nothing could use it.
  const note = 'Not built yet: speech and media.';
  return abilities.map((ability) =>
    withoutMedia.includes(ability.id) ? ability : { id: ability.id, state: 'off', note },
  );
}
