/** Asks the model for each message of its client, and passes on every piece of the answer's stream. */
export const bareRelay = `
  const server = new (require('ws').WebSocketServer)({ host: '127.0.0.1', port: 0 }, () => console.log(server.address().port));
  const body = JSON.stringify({ model: 'gpt-5', stream: true, messages: [{ role: 'user', content: 'Hello' }] });
  server.on('connection', (socket) => socket.on('message', () =>
    require('http').request(process.argv[1] + '/chat/completions', { method: 'POST', headers: { authorization: 'Bearer ' + process.argv[2] } },
      (answer) => answer.on('data', (piece) => socket.send(String(piece)))).end(body)));`;
