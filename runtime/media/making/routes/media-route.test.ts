import { expect, test } from 'vitest';
import { makingCompany } from '../making.test-support.ts';
import { generationRoutes } from './generation-routes.ts';
import { mediaRoute } from './media-route.ts';

test('a media route follows the setting, the uses that a connection names, and the paid-use rule', async () => {
  const { services, provider, connect, signInToCodex } = await makingCompany();
  const { settings } = services;
  const route = (image: string, allowPaidFallback = true) => {
    settings.update({ routing: { image, allowPaidFallback } });
    return mediaRoute(services, 'image');
  };
  provider.models = ['flux-a', 'flux-b'];
  const id = await connect('compatible');
  const entry = { ...settings.get().providers?.[id], models: ['flux-a', { id: 'flux-b', uses: ['image' as const] }] };
  settings.update({ providers: { [id]: entry } });

  expect(route('auto').choice).toMatchObject({ model: 'flux-b', source: 'auto' });
  expect(route('flux-a').choice).toMatchObject({ model: 'flux-a', source: 'settings' });
  expect(route('flux-a', false)).toEqual({
    setting: 'flux-a',
    off: false,
    settingUnavailable: true,
    settingLocked: true,
    locked: true,
  });
  expect(route('codex').settingUnavailable).toBe(true);
  await signInToCodex();
  expect(route('codex').settingUnavailable).toBe(false);
  expect(generationRoutes(services, 'image')).toEqual({ first: expect.objectContaining({ via: 'plan' }) });
});
