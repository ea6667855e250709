import { humanId } from '../../../common/ids.ts';
import { nextMorning } from '../../../common/time/next-morning.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { Handler } from '../registrar.ts';

export const answerTaskCard: Handler<'tasks.answerCard'> = (params, { services }) =>
  services.tasks.answerCard({ ...params }, humanId);

export const putCardOff: Handler<'tasks.laterCard'> = ({ ids, until }, { services }) =>
  services.tasks.laterCard(ids, until ?? nextMorning(services.clock.now(), personZone(services)), humanId);
