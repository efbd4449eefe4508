/*
 * Plays the life of accounts against one running server: logging in, lost passwords, what others
 * may read, and how many accounts may come about. A local mailbox catches the mails, and the tests
 * take the links for a new password out of them. The stranger has no login, so what the stranger
 * gets is what everybody gets. Server, mailbox and accounts are shared, and the order counts: the
 * password that cleo ends up with and the signup password of the instance are both used by later
 * tests.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { listener, login, signUp, visitor, type Visitor } from '../support/api.ts'
import { startMailbox } from '../support/mailbox.ts'
import { startTestServer, type TestServer } from '../support/server.ts'

let server: TestServer
let mailbox: Awaited<ReturnType<typeof startMailbox>>
let admin: Visitor
let stranger: Visitor

beforeAll(async () => {
  mailbox = await startMailbox()
  const { host, port } = mailbox
  // The links in the mails start with this address, not with the one where the test server
  // listens, so the tests take only the token from them.
  server = await startTestServer({
    settings: { url: 'https://tresk.example/', mailer: { host, port, from: 'tresk@tresk.example' } },
  })
  admin = await login(server.url)
  stranger = visitor(server.url)
})
afterAll(async () => {
  await server.stop()
  mailbox.stop()
})

/**
 * Tells whether the token that a person holds still counts, without changing anything.
 */
const check = async (person: Visitor) => (await person.get('_tokenCheck')).body.code

describe('a login', () => {
  it('needs the password and lasts until its end', async () => {
    const ana = await signUp(server.url, 'ana')
    const log = ($password: string, path = 'authors/ana') => stranger.post(`${path}/_login`, { $password })
    expect((await log('guess')).body.code).toBe('submitted_password_is_wrong')
    expect((await log('', 'authors/ana')).body.code).toBe('submitted_password_is_wrong')
    // An account that doesn't exist is answered differently from a wrong password.
    expect((await log('x', 'authors/nobody')).body.code).toBe('ENOENT')

    expect(await check(ana)).toBe('success')
    // The stranger sends this, so the token in the body decides which login ends, not the login of
    // whoever asks.
    await stranger.post('authors/ana/_logout', { token: ana.credentials.token })
    expect(await check(ana)).toBe('token_does_not_exist')
    expect((await ana.patch('authors/ana', { presentation: 'x' })).status).toBe(403)
  })

  it('ends elsewhere with a new password, and everywhere with the account', async () => {
    const here = await signUp(server.url, 'ben')
    const there = await login(server.url, 'authors/ben', 'secret')
    const { body } = await here.patch('authors/ben', { $password: 'better' })
    // The answer confirms that there is a password but shows a placeholder in its place.
    expect(body.changed_data.$password).toBe('_active')
    expect(await check(there)).toBe('token_does_not_exist')
    // The login that changed the password survives, while the other one has ended. When an
    // administrator changes it below, this one ends as well.
    expect(await check(here)).toBe('success')
    await admin.patch('authors/ben', { $password: 'best' })
    expect(await check(here)).toBe('token_does_not_exist')
    const again = await login(server.url, 'authors/ben', 'best')
    await again.delete('authors/ben')
    expect(await check(again)).toBe('token_does_not_exist')
  })
})

it('nobody comes back as a space whose people threw them out', async () => {
  const space = 'spaces/espace-de-test'
  // The right password is sent below, so a refusal can't be put down to a wrong one: spaces have
  // no such addresses at all.
  await admin.patch(space, { $password: 'hidden' })
  for (const [way, body] of [
    ['_login', { $password: 'hidden' }],
    ['_recoverPassword', {}],
    ['_resetPassword', { token: 'x', new_password: 'y' }],
  ] as const)
    expect((await stranger.post(`${space}/${way}`, body)).body.code, way).toBe('not_found')
})

describe('a lost password', () => {
  // Asks for a link and returns the token from the newest mail. The answer may be read by anybody,
  // so it shows just the part of the address before the @.
  async function askForLink() {
    const { body } = await stranger.post('authors/cleo/_recoverPassword')
    expect(body).toEqual({ status: 'recovery_mail_sent', recovery_email_sent_to: 'cleo@***.***' })
    const link = /https:\/\/tresk\.example\/reset-password\?token=(\w{64})&path=authors%2Fcleo/
    return link.exec(mailbox.mails().at(-1)!)![1]!
  }
  const reset = async (token: string, new_password: string, path = 'authors/cleo') =>
    (await stranger.post(`${path}/_resetPassword`, { token, new_password })).body

  it('is set anew once with the link of a mail', async () => {
    const cleo = await signUp(server.url, 'cleo', { email: 'cleo@school.example' })
    // The second request sends no further mail, so both calls read the same one and `second` is
    // the same token as `first`. Using it further down therefore tries one link twice.
    const [first, second] = [await askForLink(), await askForLink()]
    expect(mailbox.mails()).toHaveLength(1)
    // The link belongs to cleo, so it opens no other account, and the token of a login is no link.
    // The refused try doesn't use the link up, since it still works below.
    expect(await reset(first, 'new', 'authors/admin')).toEqual({ code: 'token_path_mismatch' })
    expect(await reset(cleo.credentials.token!, 'new')).toEqual({ code: 'token_purpose_mismatch' })

    // either may be ready first, and one is what readers see in place of a password
    const passwords = ['new', '_active']
    // Both requests carry the same token at the same moment, and just one may win. The results
    // keep the order of the passwords, whichever was ready first.
    const results = await Promise.all(passwords.map((password) => reset(first, password)))
    expect(results).toContainEqual({ status: 'ok' })
    expect(results).toContainEqual({ code: 'token_does_not_exist' })
    // If the second request won, the list is turned round, so that `set` holds the password that
    // counts: with '_active' as winner, ['new', '_active'] becomes ['_active', 'new'].
    if (results[1].status) passwords.reverse()
    const [set, refused] = passwords
    expect(await reset(second, 'stolen')).toEqual({ code: 'token_does_not_exist' })
    expect(await check(cleo)).toBe('token_does_not_exist')
    const again = await login(server.url, 'authors/cleo', set)
    // Neither the password that lost the race nor the one from signing up may work now.
    for (const password of [refused, 'secret'])
      await expect(login(server.url, 'authors/cleo', password)).rejects.toThrow('wrong')
    // Whichever password won, the account ends with 'new', which a later test needs to log in as
    // cleo.
    await again.patch('authors/cleo', { $password: 'new' })
  })

  it('needs one address, and a corrected one gets its mail at once', async () => {
    const dan = await signUp(server.url, 'dan')
    const ask = async () => (await stranger.post('authors/dan/_recoverPassword')).body
    expect((await ask()).code).toBe('no_email_for_folder')
    // A list and a group both name more than one receiver or could do so, and a link must go to
    // one person, so they count as no address.
    for (const email of ['dan@school.example, eve@other.example', 'All: dan@school.example;']) {
      await dan.patch('authors/dan', { email })
      expect((await ask()).code).toBe('no_email_for_folder')
    }
    // The first address has a slip. Asking again right after correcting it must send a second
    // mail, unlike asking twice for the same address.
    for (const name of ['dann', 'dan']) {
      await dan.patch('authors/dan', { email: `${name}@school.example` })
      expect((await ask()).recovery_email_sent_to).toBe(`${name}@***.***`)
    }
    expect(mailbox.mails().at(-1)).toContain('To: dan@school.example')
  })

  it('is set by no link that a thief has, once the account has another password or address', async () => {
    const path = 'authors/gus'
    const thief = await signUp(server.url, 'gus', { email: 'gus@school.example' })
    await thief.patch(path, { email: 'thief@other.example' })
    const ask = async () => {
      await stranger.post(`${path}/_recoverPassword`)
      return /token=(\w{64})/.exec(mailbox.mails().at(-1)!)![1]!
    }
    // The address was changed before, so this link arrives at the other person's mailbox, and so
    // does the next one.
    const link = await ask()
    // Both run at once and may finish in either order. If the link comes first, the
    // administrator's password replaces its own; if it comes second, it no longer counts. Either
    // way 'ours' must work.
    await Promise.all([admin.patch(path, { $password: 'ours' }), reset(link, 'theirs', path)])
    await login(server.url, path, 'ours')
    const next = await ask()
    // Here the password stays and only the address changes, which alone must end a link that is
    // already out.
    await admin.patch(path, { email: 'gus@school.example' })
    expect(await reset(next, 'theirs', path)).toEqual({ code: 'token_does_not_exist' })
  })

  it('lets nobody send mails to the whole world', async () => {
    const spammer = await signUp(server.url, 'spammer')
    const before = mailbox.mails().length
    let answer
    // Each round takes a new address, so holding back repeated mails to one address doesn't help
    // here. Of 101 requests the last must be refused, and at most 100 mails may have left.
    for (let n = 0; n < 101; n++) {
      await spammer.patch('authors/spammer', { email: `${n}@other.example` })
      answer = await stranger.post('authors/spammer/_recoverPassword')
    }
    expect(answer).toMatchObject({ status: 429, body: { code: 'too_many_mails' } })
    expect(mailbox.mails().length - before).toBeLessThanOrEqual(100)
  })
})

describe('secrets', () => {
  it('of an account are read by it and by instance admins alone', async () => {
    // Listens without a login and before the account exists, so it hears what everybody is told
    // about it from the beginning.
    const window = await listener(server.url, ['authors', 'authors/eva'])
    const email = 'eva@school.example'
    const eva = await signUp(server.url, 'eva', { email })
    // The address is also hidden inside a path, so leaving out the email field alone would not be
    // enough.
    const projects_recently_edited = [`spaces/closed/projects/of-${email}`]
    await eva.patch('authors/eva', { email, presentation: 'hello', projects_recently_edited })
    const mia = await signUp(server.url, 'mia')

    const reads = ['authors', 'authors/eva', 'authors/eva/_public']
    for (const person of [stranger, mia])
      for (const path of reads) expect(JSON.stringify((await person.get(path)).body)).not.toContain(email)
    const folder_slugs = ['eva']
    expect(JSON.stringify((await mia.post('authors/_getfolders', { folder_slugs })).body)).not.toContain(
      email,
    )
    for (const person of [eva, admin])
      expect((await person.get('authors/eva')).body).toMatchObject({ email, projects_recently_edited })
    expect(JSON.stringify(await window.next(2))).not.toContain(email)
    window.close()
  })

  it('of an account go along to no second one', async () => {
    // Remixing is allowed explicitly, so the refusals below don't come from a missing permission.
    // They also hold for the owner.
    const ida = await signUp(server.url, 'ida', { email: 'ida@school.example', $can_be_remixed: true })
    const mia = await signUp(server.url, 'mia')
    const ways = [
      mia.post('authors/ida/_remix'),
      ida.post('authors/ida/_remix'),
      ida.post('authors/ida/_copy'),
    ]
    for (const { status } of await Promise.all(ways)) expect(status).toBe(403)
  })

  it('of the instance stay with its admins', async () => {
    const window = await listener(server.url, ['.'])
    const { body } = await admin.patch('', { signup_password: 'open sesame' })
    expect(body.changed_data.signup_password).toBe('open sesame')
    expect((await admin.get('')).body.signup_password).toBe('open sesame')
    expect((await stranger.get('')).body).not.toHaveProperty('signup_password')
    const page = await (await fetch(server.url)).text()
    // Visitors must learn that a password is needed in order to be asked for it, but not which
    // one.
    expect(page).toContain('"has_signup_password":true')
    expect(page + JSON.stringify(await window.next(1))).not.toContain('open sesame')
    window.close()
  })

  it('lets nobody make an account without the signup password', async () => {
    const signup_password = 'open sesame'
    // A random name keeps the tries apart, so none is refused because an earlier one took its
    // name.
    const account = (fields: object) =>
      stranger.post('authors/_create', { name: `${Math.random()}`, ...fields })
    expect((await account({})).body.code).toBe('submitted_signup_password_is_wrong')
    expect((await account({ signup_password: 'guess' })).status).toBe(403)
    expect((await account({ signup_password })).status).toBe(200)

    const cleo = await login(server.url, 'authors/cleo', 'new')
    // An exported account can be imported as a new one, so this way needs the signup password just
    // like the form.
    const zip = (await cleo.get('authors/cleo.zip')).body as Buffer<ArrayBuffer>
    expect((await stranger.upload('authors/_import', 'cleo.zip', zip)).status).toBe(403)
    expect(
      (await stranger.upload('authors/_import', 'cleo.zip', zip, { signup_password, name: 'zoe', email: '' }))
        .status,
    ).toBe(200)

    expect((await stranger.post('_signupCheck', { signup_password: 'guess' })).status).toBe(403)
    expect((await stranger.post('_signupCheck', { signup_password })).status).toBe(200)
    expect(server.log()).not.toContain('sesame')
  })
})

// last, since nobody signs up from here for a minute
it('nobody fills the list of people, whichever way the accounts come about', async () => {
  // Without a signup password strangers can make accounts again, which the flood below relies on.
  await admin.patch('', { signup_password: '' })
  const presentation = 'x'.repeat(2000)
  const eve = await signUp(server.url, 'eve', { presentation })
  const tom = await signUp(server.url, 'tom')
  const zip = (await eve.get('authors/eve.zip')).body as Buffer<ArrayBuffer>
  // 1010 accounts with 2000 characters each would be over 2 million characters, well above the 1.2
  // million that the whole list may reach further down.
  await Promise.all(
    Array.from({ length: 1010 }, () => stranger.post('authors/_create', { group: [], presentation })),
  )
  // what is left would do for a short one, and grows while a busy machine works
  while ((await stranger.post('authors/_create', { group: [] })).status === 200);

  const before = (await admin.get('authors')).body.length
  // Four ways to make the list longer: a stranger, somebody with an account, an import, and a
  // present account whose text grows from 2000 to 6000 characters.
  const ways = [
    stranger.post('authors/_create', { name: 'one more', presentation }),
    // who could make another one, and so on
    tom.post('authors/_create', { name: 'one more', presentation }),
    stranger.upload('authors/_import', 'eve.zip', zip, { name: 'one more' }),
    eve.patch('authors/eve', { presentation: presentation.repeat(3) }),
  ]
  for (const { body } of await Promise.all(ways)) expect(body.code).toBe('too_many_additions')
  const { body: people } = await admin.get('authors')
  expect(people).toHaveLength(before)
  // thirty tablets load it at once, over one line
  expect(JSON.stringify(people).length).toBeLessThan(1_200_000)
  // Making an entry shorter must work even when there is no room left, or nobody could tidy up.
  expect((await eve.patch('authors/eve', { presentation: 'short' })).status).toBe(200)
  // nor does she keep others from a few words about themselves
  for (let length = 4096; length > 1;) {
    // Fills and empties her own text at one length until that is refused, then tries half of it.
    // The loop ends when even two characters are refused, so her share is used up.
    const { status } = await eve.patch('authors/eve', { presentation: 'x'.repeat(length) })
    if (status === 429) length /= 2
    await eve.patch('authors/eve', { presentation: '' })
  }
  // These are 260 characters from somebody else, who must still have room after eve has used hers.
  expect((await tom.patch('authors/tom', { presentation: 'I like cows. '.repeat(20) })).status).toBe(200)
  // what administrators make is not counted
  expect((await admin.post('authors/_create', { name: 'Fay' })).status).toBe(200)
})
