/** Mail to members goes by the program that the settings name: `sendmail`, or any other that reads a mail as it does. */
import { spawn } from 'node:child_process'
import { reportFailure } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'

/** Whoever waits for the answer has some more patience. */
const patienceMs = 10_000

interface Mail {
  to: string
  subject: string
  text: string
}

const base64 = (text: string) => Buffer.from(text).toString('base64')

/** Answers whether the program has taken it. */
export function sendMail({ settings }: Pick<Site, 'settings'>, { to, subject, text }: Mail): Promise<boolean> {
  if (!settings.mailProgram) return Promise.resolve(false)
  const mail = [
    `To: ${to}`,
    `Subject: =?UTF-8?B?${base64(subject)}?=`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: base64',
    '',
    base64(text).replace(/.{76}/g, '$&\n'),
    '',
  ]
  return new Promise((resolve) => {
    const fail = (failure: unknown) => {
      reportFailure('mail', failure)
      resolve(false)
    }
    const program = spawn(settings.mailProgram, ['-i', '--', to], {
      stdio: ['pipe', 'ignore', 'pipe'],
      timeout: patienceMs,
    })
    let said = ''
    program.stderr.on('data', (words) => (said = (said + words).slice(0, 300)))
    program.on('error', fail)
    // Some go on in the background, and keep what they speak through.
    program.on('exit', (code) => code === 0 && resolve(true))
    program.on('close', (code) => {
      // The first line says what is wrong; after it some give the mail back, with its code.
      if (code !== 0) fail(`The mail program ended with ${code}: ${said.trim().split('\n', 1).join()}`)
    })
    // One that ends early says so by its code.
    program.stdin.on('error', () => {})
    program.stdin.end(mail.join('\n'))
  })
}
