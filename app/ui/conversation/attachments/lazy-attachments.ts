import { lazyView } from '../../controls/lazy.tsx';

// Most lines carry nothing: the first screen takes these views from here, and renders one only when it has something.

export const LazyMessageAttachments = lazyView(
  async () => (await import('./message-attachments.tsx')).MessageAttachments,
);
export const LazyComposerAttachments = lazyView(
  async () => (await import('./composer-attachments.tsx')).ComposerAttachments,
);
export const LazySecretChips = lazyView(async () => (await import('./secret-chips.tsx')).SecretChips);
