import {
  listedKinds,
  newerKinds,
  noticeKinds,
  type OptionalKind,
  optionalNotices,
  optionalWords,
} from '../../../../common/notice-kinds.ts';
import { alsoOverHttp, expecting, hours, isOneOf, ownAsBefore, ownFreely, section, toggle } from './builders.ts';

const meanings = Object.entries(optionalNotices).flatMap(([kind, { meaning }]) =>
  isOneOf(listedKinds)(kind) ? `${kind} = ${meaning}` : [],
);

export const notifications = section({
  key: 'notifications',
  title: 'Notifications – what reaches you outside the app',
  notes: ['To-dos for you, blockers and important messages always arrive, whatever is set here.'],
  keys: alsoOverHttp([
    toggle('enabled', ownAsBefore, 'Also notify you of replies and finished work, as far as pushFor lists them', true),
    toggle('sound', ownAsBefore, 'Play a sound with a notification', true),
    toggle('computerUse', ownFreely, 'Show a line in the app while an agent uses this PC', true),
    {
      key: 'pushFor',
      way: ownAsBefore,
      about: `What you are notified of; ${meanings.join(', ')}`,
      type: 'array',
      grows: false,
      options: listedKinds,
      default: listedKinds.filter((kind) => noticeKinds[kind].push !== 'off'),
      check: expecting(
        `a list of ${listedKinds.join(', ')}`,
        (value) => Array.isArray(value) && value.every(isOneOf(listedKinds)) && new Set(value).size === value.length,
      ),
    },
    ...newerKinds.map((kind: OptionalKind) =>
      toggle(kind, ownFreely, `Also notify you of ${optionalNotices[kind].meaning}`, noticeKinds[kind].push === 'on'),
    ),
    hours(
      'quietHours',
      ownAsBefore,
      `Hours in which ${optionalWords} do not notify you; they may run over midnight`,
      'no quiet hours',
    ),
  ]),
});
