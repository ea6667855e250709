import type { Message } from '../../../../common/records/message.ts';
import { temperatureText } from '../../../../common/text/temperature-text.ts';
import { messageModelHint } from '../../../models/chat-model-choice.ts';
import type { Services } from '../../../services.ts';
import { lookUp } from '../look-up.ts';
import { dotted } from '../wording.ts';
import type { LineContext } from './line-context.ts';

const modelId = /^[\w.:/@+~=,-]{1,200}$/;

/** The model, effort and temperature that the person picked with a line, for the header of that line. */
export function modelPickNote({ services, agentId }: LineContext, line: Message): string {
  const { pin, effort, temperature } = lookUp(services, () => messageModelHint(services, line, agentId)) ?? {};
  const picked = dotted([
    pin && modelId.test(pin) && modelName(services, pin),
    effort && `effort ${effort}`,
    temperature !== undefined && `temperature ${temperatureText(temperature)}`,
  ]);
  return picked && `picked ${picked} for this message`;
}

function modelName(services: Services, pin: string): string {
  const name = lookUp(services, () => services.catalog.index().findModel(pin)?.name) ?? pin.slice(pin.indexOf(':') + 1);
  return name.replace(/[[\]\r\n]/g, ' ');
}
