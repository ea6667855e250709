import type { Ability } from '../../../common/records/ability.ts';
import type { Services } from '../../services.ts';
import { abilityFacts } from './ability-facts.ts';
import { abilitiesOf } from './ability-rules.ts';

/** What the company can do right now beyond chatting. It writes nothing and starts no download. */
export function abilitiesReport(services: Services): Ability[] {
  return abilitiesOf(abilityFacts(services, process.platform));
}
