import type { PhoneStep } from '../../common/devices/phone-use.ts';
import type { SecuritySettings } from '../../common/security/security-settings.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testDevice } from '../../tests/support/numbered-pc.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import type { Environment } from '../outside/addresses.ts';
import type { Services } from '../services.ts';
import type { PhoneNode } from './phone-records.ts';

type AppElement = Partial<PhoneNode>;
type Answers = Partial<Record<string, (args: never) => unknown>>;

export const front = 'com.example.chat';

/** Mara at work with a phone whose app the test plays. */
export async function withPhoneApp(security: Partial<SecuritySettings> = {}, env?: Environment) {
  const { services, mara, chat } = await testCompany({}, env);
  services.settings.update({ security });
  const played = playedPhone(services);
  return { services, mara, ...played, call: toolsOf(services, mara, { conversationId: chat([mara]) }) };
}

/** The company's phone: `elements` is its screen, `answers` has what it does else. */
export function playedPhone(services: Pick<Services, 'pcs' | 'bus'>) {
  services.pcs.store.upsert(testDevice('dev_p', { kind: 'phone' }));
  services.pcs.emit('dev_p');
  const steps: PhoneStep[] = [];
  const phone = { elements: [] as AppElement[], answers: {} as Answers, locked: false, front };
  const own: Answers = {
    state: () => ({ interactive: true, locked: phone.locked, biometric: false, pkg: phone.front }),
    ui_tree: () => ({
      screen: { width: 1080, height: 2400 },
      nodes: [{ cls: 'FrameLayout', bounds: [0, 0, 1080, 2400] }, ...phone.elements].map((element, at) => ({
        pkg: phone.front,
        parent: at ? 0 : -1,
        depth: at ? 1 : 0,
        ...element,
      })),
    }),
    screenshot: () => ({ data: 'UE5H', width: 540, height: 1200, screen: { width: 1080, height: 2400 } }),
    type: ({ text }: { text: string }) => ({ text }),
  };
  services.bus.on('phoneUse.request', async (step) => {
    steps.push(step);
    const { deviceId, id, op, args } = step;
    const answer = phone.answers[op] ?? own[op];
    try {
      const result = answer ? await answer(args as never) : {};
      if (result !== undefined) services.bus.emit('phoneUse.reply', { deviceId, id, result });
    } catch (error) {
      services.bus.emit('phoneUse.reply', { deviceId, id, error: error as { code: string; message: string } });
    }
  });
  const attach = (more: object = {}) =>
    services.bus.emit('phoneUse.attached', { deviceId: 'dev_p', on: true, model: 'Pixel 7', ready: true, ...more });
  attach();
  const acted = () =>
    steps.filter(({ op }) => !['state', 'ui_tree', 'screenshot', 'done'].includes(op)).map(({ op }) => op);
  return { phone, steps, acted, attach };
}
