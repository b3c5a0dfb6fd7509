/** What members may make of themselves, and what is left of them when they go. */
import Libsql from 'libsql'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { anna, bence, shareSite, site } from './server.ts'

// The tests run in order on one site and build on each other: the picture uploaded in the second
// is the one whose removal the last one checks, and Anna's account is gone at the end.
shareSite({ members: ['Anna', 'Bence', 'Réka', 'Zolk'] })

test('a member changes how they are shown, and nobody passes for another', async () => {
  // The spread comes last, so a case can replace the old name; the refusal `account_changed` is
  // reached that way.
  const save = (fields: Record<string, unknown>) => anna.api('save_profile', { old_name: 'Anna', ...fields })
  // Outer blanks go and the doubled one shrinks to one. `me` stays 'Anna', since only the shown
  // name changes, not the name of the account.
  expect(await save({ name: ' Annácska  🌻', email: 'anna@pelda.hu', color: 'teal' })).toMatchObject({
    ok: true,
    me: 'Anna',
    me_display_name: 'Annácska 🌻',
    renamed: 1,
  })
  const refusals: [Record<string, unknown>, string][] = [
    [{ name: 'a' }, 'bad_display_name'],
    [{ name: '<b>Anna</b>' }, 'bad_display_name'],
    [{ name: '. .' }, 'bad_display_name'],
    [{ name: 'BENCE' }, 'display_name_taken'],
    [{ name: 'Ben\u200dce' }, 'display_name_taken'],
    [{ name: 'Pelorix' }, 'display_name_taken'],
    [{ name: '\u3164\u200b\u2800' }, 'bad_display_name'],
    [{ name: 'Bеncе with Cyrillic letters' }, 'bad_display_name'],
    ...['HALVO', 'HaIvo', 'Hálvo ✔', 'Halvo ℹ️', 'Hałvø', 'Наӏѵо', 'ꓧꓮꓡꓦꓳ', '𝐇𝐚𝐥𝐯𝐨', 'Weboldal'].map(
      (name): [Record<string, unknown>, string] => [{ name }, 'display_name_taken'],
    ),
    ...['Halvᴏ', 'Halvօ', '𝐇𝐚𝐥𝐯օ', 'Halv౦'].map((name): [Record<string, unknown>, string] => [
      { name },
      'bad_display_name',
    ]),
    [{ name: 'Anna', email: 'anna@pelda' }, 'bad_email'],
    [{ name: 'Anna', email: 'bence,anna@pelda.hu' }, 'bad_email'],
    [{ name: 'Anna', old_name: 'Bence' }, 'account_changed'],
  ]
  // The second argument of `expect` is printed on failure and tells which case of the list broke.
  for (const [fields, err] of refusals)
    expect(await save(fields), JSON.stringify(fields)).toMatchObject({ ok: false, err })

  for (const name of ['Őrsi Łucja Səbinə', 'Олексій ™️', 'Ελένη 2', '田中ユーコ', '𝓐𝓷𝓷𝓪 🇭🇺']) {
    expect(await save({ name }), name).toMatchObject({ ok: true })
  }
  // Names from before keep, however they look.
  const db = new Libsql(join(site.dataFolder, 'chat.db'))
  // Written straight into the database, because `save_profile` would refuse this name, as 'Halvᴏ'
  // was refused above.
  db.exec(`UPDATE members SET display_name = 'Halvᴏ  A' WHERE name = 'Anna'`)
  db.close()
  // The stored name has two blanks and the sent one has one, yet this counts as no renaming, so
  // the check of new names does not stop a change of colour.
  expect(await save({ name: 'Halvᴏ A', color: 'teal' })).toMatchObject({ ok: true, renamed: 0 })

  // An address that is not sent stays, an empty one is taken away.
  await save({ name: 'Annácska 🌻' })
  // The address dates from the first save. Neither the refused saves nor those that left it out
  // have touched it.
  expect(await anna.api('state')).toMatchObject({ my_email: 'anna@pelda.hu', bubble_colors: { Anna: 'teal' } })
  await save({ name: 'Annácska 🌻', email: '' })
  expect((await anna.api('state')).my_email).toBe('')
  const seen = await bence.api('state')
  expect([seen.display_names.Anna, seen.my_email]).toEqual(['Annácska 🌻', ''])
})

/** The head of a JPEG picture of this size, with a note of the camera. */
function jpeg(side: number, note = ''): Buffer {
  // The two bytes after the mark hold the length, which counts itself but not the mark: 10 bytes
  // of content are written as 12.
  const part = (kind: number, content: Buffer) => {
    const head = Buffer.from([0xff, kind, 0, 0])
    head.writeUInt16BE(content.length + 2, 2)
    return Buffer.concat([head, content])
  }
  // Eight bits per sample, then height and width in two bytes each, high byte first: 20 000
  // becomes 78 and 32. One colour component follows.
  const size = Buffer.from([8, side >> 8, side & 255, side >> 8, side & 255, 1, 1, 0x11, 0])
  return Buffer.concat([
    Buffer.from([0xff, 0xd8]),
    part(0xe1, Buffer.from(`Exif\0\0${note}`)),
    part(0xc0, size),
    part(0xda, Buffer.alloc(10)),
    Buffer.from([1, 2, 3, 0xff, 0xd9]),
  ])
}

test('a face is a small picture that tells nothing of its place, and takes the place of the old one', async () => {
  // The file is called avatar.jpg whatever it holds, so only its bytes can give away the SVG
  // below.
  const upload = (picture: Buffer) => {
    const form = new FormData()
    form.append('avatar', new Blob([new Uint8Array(picture)]), 'avatar.jpg')
    return anna.api('upload_avatar', form)
  }
  expect(await upload(Buffer.from('<svg onload="alert(1)"/>'))).toMatchObject({ err: 'bad_type' })
  // These are just 44 bytes, so the refusal must come from the sides that the head declares.
  expect(await upload(jpeg(20_000))).toMatchObject({ err: 'file_too_big' })
  // Whoever takes the first mark for one with a length finds only the small picture far behind it.
  const large = Buffer.alloc(4 + 0xffe1)
  // The mark 0xff01 has no length. Whoever reads one takes the next two bytes, 0xffe1, and jumps
  // 65 505 bytes from offset 4 to 65 509, exactly where `large` ends and the parts of the small
  // picture begin.
  Buffer.concat([Buffer.from([0xff, 0xd8, 0xff, 1]), jpeg(20_000).subarray(2)]).copy(large)
  expect(await upload(Buffer.concat([large, jpeg(64).subarray(2)]))).toMatchObject({ err: 'file_too_big' })
  for (const side of [512, 256]) expect(await upload(jpeg(side, 'Budapest'))).toEqual({ ok: true })
  const { avatar } = (await bence.api('state')).profiles.Anna
  const picture = await bence.fetch(avatar)
  expect(picture.headers.get('content-type')).toBe('image/jpeg')
  expect(await picture.text()).not.toContain('Budapest')
  // Two uploads were taken and one file is left, so the second has removed the first.
  expect(readdirSync(join(site.dataFolder, 'avatars'))).toHaveLength(1)
})

test('who goes takes along what is theirs; others keep their own words', async () => {
  const { conversation_id: cid } = await anna.api('create_private', { target: 'Bence' })
  const { conversation_id: group } = await anna.api('create_group', { name: 'Futás', members: ['Bence', 'Réka'] })
  await anna.api('create_self')
  for (const conversation_id of [cid, group]) {
    await anna.api('send', { conversation_id, body: 'Annától' })
    await bence.api('send', { conversation_id, body: 'Bencétől' })
  }
  // A second session with an open socket: deleting the account has to end this one too, not just
  // the one that asks.
  const other = await site.signIn('Anna')
  const socket = await other.socket()

  expect(await anna.api('delete_self_account')).toEqual({ ok: false, err: 'confirm_required' })
  const zolk = await site.signIn('Zolk')
  expect(await zolk.api('delete_self_account', { confirm_delete: '1' })).toEqual({ ok: false, err: 'core_locked' })
  expect(await anna.api('delete_self_account', { confirm_delete: '1' })).toEqual({ ok: true })
  await socket.closed
  for (const device of [anna, other]) expect(await device.api('state')).toMatchObject({ err: 'session_expired' })
  await expect(site.signIn('Anna')).rejects.toThrow('401')

  const state = await bence.api('state')
  expect(state.admins).toEqual(['Bence', 'Réka', 'Zolk'])
  // `toMatchObject` compares the length of arrays too, so these two are all that Bence has, in
  // this order.
  expect(state.conversations).toMatchObject([
    { id: group, members: ['Bence', 'Réka'], can_delete_group: 1 },
    { id: cid, name: 'A tag már nem elérhető', conversation_unavailable: 1, my_can_write: 0 },
  ])
  for (const conversation_id of [cid, group]) {
    const { messages } = await bence.api('messages', { conversation_id })
    expect(messages.map(({ body }: { body: string }) => body)).toEqual(['Bencétől'])
  }
  expect(await bence.api('send', { conversation_id: cid, body: 'Hahó' })).toMatchObject({ ok: false })
  // The picture comes from the test before; without it this check would prove nothing.
  expect(readdirSync(join(site.dataFolder, 'avatars'))).toEqual([])
})
