/*
 * Speaks just enough SMTP over a plain socket for a client to deliver mail. Lines between DATA and
 * a single dot are collected, decoded and put at the front of `mails`, so the newest is first.
 * Other commands are simply accepted.
 */
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';

/** The mail with its text as it was before it was encoded. */
function decoded(mail: string): string {
  // The first empty line separates the head from the body.
  const end = mail.indexOf('\n\n');
  const [head, body] = [mail.slice(0, end), mail.slice(end)];
  // Without base64 the body is read as quoted-printable: soft line breaks go, and each code
  // becomes one byte. "=C3=A9" gives two bytes, which are read together as the UTF-8 letter "é".
  const bytes = /base64/i.test(head)
    ? Buffer.from(body, 'base64')
    : Buffer.from(
        body.replace(/=\n/g, '').replace(/=([0-9A-F]{2})/g, (_, code) => String.fromCharCode(Number(`0x${code}`))),
        'latin1',
      );
  return `${head}\n\n${bytes}`;
}

/** A mail server that keeps what it gets. */
export async function standInMail() {
  const mails: string[] = [];
  const server = createServer((socket) => {
    let [mail, isText] = ['', false];
    socket.write('220 ready\r\n');
    socket.on('data', (data) => {
      for (const line of data.toString().split('\r\n').slice(0, -1)) {
        if (isText && line !== '.') mail += `${line}\n`;
        else if (isText) {
          mails.unshift(decoded(mail));
          [mail, isText] = ['', false];
          socket.write('250 taken\r\n');
        } else if (line === 'DATA') {
          isText = true;
          socket.write('354 go on\r\n');
        } else socket.write(line === 'QUIT' ? '221 bye\r\n' : '250 ok\r\n');
      }
    });
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  return { mails, address: `smtp://127.0.0.1:${port}`, close: () => server.close() };
}
