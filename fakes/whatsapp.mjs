// Stands in for the file of that name in the WhatsApp bridge. The process that started the bridge plays WhatsApp.

export async function openWhatsApp(folder, handlers) {
  process.removeAllListeners('message');
  process.on('message', ({ event, data }) => handlers[event](data));
  process.send({ opened: folder });
  setImmediate(handlers.opened);
  return async (address, text) => void process.send({ address, text });
}

export function phoneAddress(number) {
  return `${number}@phone`;
}

export async function drawCode(text) {
  return Buffer.from(text);
}
