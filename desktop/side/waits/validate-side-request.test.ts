import { expect, test } from 'vitest';
import { validateSideRequest } from './validate-side-request.ts';

const agent = { id: '1.1.5', name: ' Ann \n Lee ' };
const act = (step: unknown) => ({ action: 'act', agent, steps: [step] });

test.each([
  [null, 'The call must be an object.'],
  [{ action: 'fly' }, 'Unknown side-browser action (use tabs, open,'],
  [{ action: 'tabs', agent: { id: 'a b', name: 'Ann' } }, 'agent.id has characters an id never has.'],
  [{ action: 'tabs', agent: { id: 'a', name: '   ' } }, 'agent.name is empty.'],
  [{ action: 'tabs', agent, tab: 'web-1/2' }, 'There is no side-browser tab "web-1/2" – list the tabs (action tabs).'],
  [{ action: 'console', agent, limit: 2.5 }, 'limit must be a whole number.'],
  [{ action: 'console', agent, limit: 301 }, 'limit must be between 1 and 300.'],
  [{ action: 'text', agent, url: null }, 'url must be text.'],
  [{ action: 'text', agent, web: { sites: ['Example.org'] } }, 'web.sites holds something that is no host name.'],
  [{ action: 'wait', agent, wait: { text: '' } }, 'wait.text is empty.'],
  [{ action: 'wait', agent, wait: { timeoutMs: 5 } }, 'wait needs text, gone, url, change or idle.'],
  [{ action: 'describe', agent }, 'describe needs exactly one step.'],
  [act({ action: 'click', x: 3 }), 'Step 1: give both x and y.'],
  [act({ action: 'click', ref: 'e12' }), 'Step 1: ref "e12" is not a side-browser ref'],
  [act({ action: 'click', ref: 's1', toX: 1, toY: 1 }), 'Step 1: toRef, toX and toY belong to drag.'],
  [act({ action: 'drag', ref: 's1', toRef: 's2', toX: 1, toY: 1 }), 'Step 1: let go at toRef (its centre) or at'],
  [act({ action: 'type', ref: 's1', value: '' }), 'Step 1: type needs a value.'],
  [act({ action: 'fill', value: 'x' }), 'Step 1: fill needs a ref.'],
])('%j is refused: %s', (request, error) => {
  expect(validateSideRequest(request)).toEqual({ error: expect.stringContaining(error) });
});

test('a request keeps what it may hold, and nothing else', () => {
  const step = { action: 'fill', ref: 'f2s12', value: '', expect: { name: 'Pay' }, other: 1 };
  const given = { action: 'act', agent, space: 'chat:c1', pattern: '', steps: [step], more: true };
  expect(validateSideRequest(given)).toEqual({
    request: {
      action: 'act',
      agent: { id: '1.1.5', name: 'Ann Lee' },
      space: 'chat:c1',
      steps: [{ action: 'fill', ref: 'f2s12', value: '', expect: { name: 'Pay' } }],
    },
  });
});
