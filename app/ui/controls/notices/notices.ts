import { computed, signal } from '@preact/signals';

export interface NoticeAction {
  label: string;
  run(): unknown;
  primary?: boolean;
  title?: string;
}

/** A note of the status host: a standing condition or a passing result. */
export interface StatusNotice {
  id: string;
  tone: 'info' | 'warn' | 'error';
  text: string;
  /** The tooltip. */
  detail?: string;
  priority: number;
  actions?: NoticeAction[];
  /** It lies over the page and moves nothing from under the pointer, so it must not stand for long. */
  floats?: true;
  onDismiss?(): void;
}

/** Runs again whenever a signal it reads changes. */
type NoticeProvider = () => StatusNotice | StatusNotice[] | undefined;

export const noticePriority = {
  connection: 100,
  workStop: 90,
  ring: 60,
  voice: 50,
  call: 45,
  computer: 40,
  request: 38,
  setup: 35,
  toast: 30,
  secureMode: 10,
};

const maxActions = 2;
const providers = signal<NoticeProvider[]>([]);

/** The most urgent first; among equals, in the order their providers were added. */
export const noticeList = computed(() =>
  providers.value
    .flatMap(ask)
    .filter(({ text }) => text)
    .sort((a, b) => b.priority - a.priority)
    .filter((notice, index, all) => all.findIndex(({ id }) => id === notice.id) === index)
    .filter(({ priority }, _, all) => priority > noticePriority.secureMode || !all.some(isPressing))
    .map((notice) => ({ ...notice, actions: notice.actions?.slice(0, maxActions) })),
);

export function addNoticeProvider(provider: NoticeProvider): () => void {
  providers.value = [...providers.peek(), provider];
  return () => {
    providers.value = providers.peek().filter((other) => other !== provider);
  };
}

/** Stands until something is done about it. The notice about Secure mode gives way to it. */
function isPressing({ priority }: StatusNotice): boolean {
  return priority > noticePriority.toast;
}

function ask(provider: NoticeProvider): StatusNotice | StatusNotice[] {
  try {
    return provider() ?? [];
  } catch (error) {
    console.error('A notice provider failed', error);
    return [];
  }
}
