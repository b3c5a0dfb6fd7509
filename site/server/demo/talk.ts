/**
 * What the demo community has been talking about, written like a play; `script.ts` reads it.
 *
 *   @ 2 hét kedd 18:30        the clock: Tuesday of the week before last; or "@ 40 perce", "@ 5 órája", "@ 2 napja"
 *   Réka: szöveg              a message; pictures stand in brackets: [lake-sunset, starry-hills]
 *   Anna ↩ sátrat: szöveg     an answer to the latest message with that word
 *   + Anna heart, Bence haha  reactions to the message above
 */

export interface Conversation {
  /** Groups have a name. Private conversations have two members, own notes one. */
  name?: string
  /**
   * Keys of `people`, since `fill` turns each name into an id through the map made from them.
   * Their number and `name` decide what is opened: with a name, a group; without one, a private
   * conversation of the first two, in which a third name would be passed over. A single name makes
   * own notes and also switches on `show_self` for that member. In a group the first name is
   * handed to `openGroup` apart from the rest, so the order is not free: "Kedd esti futás" starts
   * with Gergő for that place. Read marks are made for the names listed here and for nobody else.
   */
  members: string[]
  /**
   * Has to begin with an "@" line, or its messages start at second 0 of Unix time. After each
   * message the clock moves on by 15 seconds plus one for each character, up to 90: "Esik" takes
   * 19. A second "+" line under the same message would replace the first instead of adding to it.
   * Text that opens with a capitalised word, a colon and a space counts as a new message, so a
   * continued line must not look like that; the recipe in Lilla's message goes on because "5 dkg"
   * starts with a digit. Blank lines inside a message are kept.
   */
  script: string
  /** How many of the last messages each of these has not read. */
  unread?: Record<string, number>
  /**
   * Names of those who have pinned it. The mark sits on each member's own place in the
   * conversation, so it has to be given for each side: Anna and Réka both stand in the list of
   * their private conversation, and with Anna alone Réka would see it unpinned. A name from
   * `people` that is missing in `members` has no effect, because the update then finds no row.
   * This list, `muted` and `archived` are applied one after the other and do not exclude each
   * other, so the same name may stand in more than one.
   */
  pinned?: string[]
  /**
   * Names of those who have silenced it, without an end: `mute_until` is set to `forEver` and not
   * to a time counted from the start. It concerns only the member named. In "Kedd esti futás" Anna
   * has muted the group, while Gergő, Lilla, Máté and Nóra keep what they were given when it was
   * opened. It does not touch read marks either: Anna has no entry in `unread` there, so
   * everything in the group counts as read by her, muted or not.
   */
  muted?: string[]
  /**
   * Names of those who have put it away; for the other members it stays where it was. "Bence 30"
   * is archived for Anna and Máté, but not for Réka, Zsófi, Lilla and Dani. `makeConversation`
   * writes this mark, like the two above, when the conversation is opened, and the messages are
   * stored only afterwards. The mark therefore lasts only as long as storing a message leaves it
   * alone: if `storeMessage` were to bring archived conversations back, the marks would have to be
   * set after the messages, beside the read marks in `fill`.
   */
  archived?: string[]
  /** The website reports here. */
  isNotices?: boolean
}

/**
 * The key is the member's name and ties the demo together: scripts, stories and the lists of a
 * conversation refer to it, and `openCommunity` finds the members by it at every start. Renaming a
 * key once the community is made leaves that member out of `memberIds`. To be read as a sender it
 * has to be one capital followed by small letters, without a space. `portrait` is the file name
 * without ".webp", spelled without accents: Réka has "reka". `color` goes into `bubble_color`.
 * "Weboldal" is not a key here; `makeMembers` adds it as a site account, without a portrait.
 */
export const people: Record<string, { portrait: string; color: string }> = {
  Anna: { portrait: 'anna', color: 'purple' },
  Réka: { portrait: 'reka', color: 'orange' },
  Bence: { portrait: 'bence', color: 'blue' },
  Zsófi: { portrait: 'zsofi', color: 'pink' },
  Máté: { portrait: 'mate', color: 'green' },
  Lilla: { portrait: 'lilla', color: 'yellow' },
  Dani: { portrait: 'dani', color: 'indigo' },
  Nóra: { portrait: 'nora', color: 'teal' },
  Eszter: { portrait: 'eszter', color: 'rose' },
  Tamás: { portrait: 'tamas', color: 'violet' },
  Kata: { portrait: 'kata', color: 'cyan' },
  Gergő: { portrait: 'gergo', color: 'slate' },
}

/** Stored previews of the links in the scripts. */
export const previews: Record<string, { title: string; description: string; site: string; picture: string }> = {
  'https://hu.wikipedia.org/wiki/Badacsony': {
    title: 'Badacsony',
    description: 'Tanúhegy a Balaton északi partján, 437 méter magas.',
    site: 'hu.wikipedia.org',
    picture: 'morning-lake',
  },
  'https://hu.wikipedia.org/wiki/Kov%C3%A1sz': {
    title: 'Kovász',
    description: 'Liszt és víz keveréke, amelyet élesztőgombák és tejsavbaktériumok erjesztenek.',
    site: 'hu.wikipedia.org',
    picture: 'lights',
  },
}

/**
 * Opened in this order, but their messages are stored together by time, so scripts can refer to
 * each other: Dani asks about candles in the Balaton group on a Monday at 21:15 and owns up in
 * "Bence 30" at 21:17. Keep such pairs in step when changing a clock. Weeks count back from the
 * Monday of the current one: made on a Wednesday, "2 hét kedd" goes back 2 days to Monday and 14
 * more, then 1 forward, 15 days in all. In the notices "Weboldal" speaks without being a member;
 * of its three messages Réka has read one.
 */
export const conversations: Conversation[] = [
  {
    name: 'Balatoni hétvége',
    members: ['Anna', 'Réka', 'Bence', 'Zsófi', 'Máté', 'Dani'],
    unread: { Anna: 3, Bence: 1, Dani: 9 },
    script: `
@ 3 hét kedd 19:12
Réka: Na, ki mondja ki végre? Menjünk le a Balatonra
Bence: Kimondtam volna, de épp ettem
Zsófi: IGEN! Csak ne legyen megint az, hogy beszélünk róla két évig
+ Anna haha, Réka like
Máté: Csináltam hozzá egy táblázatot.
Dani: persze hogy csináltál
Máté ↩ persze: Te vagy benne a piros sor, mert még nem válaszoltál.
+ Anna joy, Bence joy, Réka haha
Dani: jövök jövök! csak fuvar kell
Anna: Hozzánk befér két és fél ember. Dani, te vagy a fél, ha hozod a gitárt
Dani: a gitár a fél, én vagyok az egész
@ 3 hét szerda 08:05
Máté: Összesítés: péntek délután indulás, vasárnap este haza. Hat ember, két autó, egy gitár.
+ Anna like, Zsófi like, Réka heart
Zsófi: A gitárt szavaztuk már?
@ 2 hét hétfő 20:31
Réka: Ezt néztem ki nekünk, a hegy alatt van egy kemping, a vízig három perc séta
Réka: https://hu.wikipedia.org/wiki/Badacsony
Bence: Ez egy hegy
Réka: A kemping ALATTA van, Bence
+ Máté haha, Anna joy
Anna: Szuper! Felhívom őket holnap, hogy van-e még hely
@ 2 hét hétfő 21:15
Dani: hány gyertya kell
Máté: Áramszünet esetére négy.
Bence: Én fejlámpát hozok
@ 2 hét kedd 12:14
Anna: Van hely! Két sátorhely, egymás mellett, nem a zenés oldalon
+ Réka party_popper, Zsófi heart, Bence clap, Máté like
Anna: Kértem olyat, ahol fa is van, mert Bence tavaly megsült
Bence: Az nem leégés volt, az karakter
Zsófi: Három napig nem tudtál hátizsákot felvenni
Bence: Karakteres három nap volt
+ Anna haha, Dani joy
@ 1 hét csütörtök 18:40
Máté: Ki hoz hálózsákot? Nekem kettő van, az egyiket egyszer már visszakaptam Danitól.
Dani: és ki is mostam!!
Máté: Előtte vagy utána?
+ Réka haha
Zsófi: Én hozok jógaszőnyeget, és reggel hétkor kint vagyok a stégen. Aki akar, jön
Bence: Én is kint leszek hétkor. Akkor fekszem le
+ Zsófi rolling_eyes, Dani hundred
@ 1 hét szombat 10:22
Réka: Megtaláltam a tavalyi képeket!
Réka: [lake-sunset-square, misty-hills-square, tent-night-square, forest-mist]
+ Anna heart_eyes, Zsófi heart, Bence heart
Anna: Úristen, a sátor belülről világít. Ezt kitesszük a falra
Dani: az én fejlámpám volt. egész éjjel kerestem
+ Réka joy, Máté haha
@ 3 órája
Zsófi: Bevásárlás: a zöldséget és a gyümölcsöt vállalom
Máté: Víz, kávé, kávéfőző, tartalék kávéfőző.
+ Zsófi haha
Anna: Én sütök pogácsát csütörtökön. Dupla adagot, hogy az első a kocsiban elfogyhasson
+ Réka heart_eyes, Bence heart, Máté like
@ 50 perce
Réka: A nagy sátor nálam van, a cövekek… keresem
Dani: van nálunk 11 db cövek, ne kérdezzétek honnan
Bence: Ki hozza a grillt? Nálam van szén
`,
  },
  {
    members: ['Anna', 'Réka'],
    pinned: ['Anna', 'Réka'],
    script: `
@ 3 hét vasárnap 21:03
Réka: Ébren vagy?
Anna: Vasárnap este kilenckor? Már rég pizsamában
Réka: Akkor jó. Na figyelj. Felmondtam
Anna: MIT CSINÁLTÁL
Anna: Hívj fel
+ Réka heart
@ 2 hét szerda 17:20
Réka: Megvan az első fotózásom! Esküvő, szeptemberben, és a menyasszony lovon érkezik
Anna: De jó!!! Büszke vagyok rád
Anna: Várj. Lovon?
Réka: A vőlegény allergiás a lóra. Ezt még nem mondták el neki
+ Anna joy
@ 2 hét péntek 22:47
Anna: Kell egy vélemény. Melyik legyen a névjegyed: a lila vagy a narancs?
Réka: Narancs! Az olyan, mint én. Hangos, és reggel még nem kell
+ Anna haha
@ 1 hét vasárnap 18:42
Réka: Megjöttek a múlt heti képek!
Réka: [lake-sunset, starry-hills, red-hills, green-forest]
+ Anna heart_eyes
Anna: A második! Azt hogy csináltad?
Réka: Harminc másodperc expó, és végig nem lélegeztem
Anna: Én meg a képtől nem kapok levegőt
+ Réka care
@ 95 perce
Réka: Hozzátok a nagy sátrat is?
Anna ↩ nagy sátrat: Azt hittem, nálad van!
Réka: Nálam van
Réka: Csak szerettem volna, ha valaki más felel érte
+ Anna joy
Anna: Holnap átmegyek, és együtt megkeressük a cövekeket. Viszek sütit
+ Réka heart
`,
  },
  {
    members: ['Anna', 'Bence'],
    unread: { Anna: 1 },
    script: `
@ 2 hét hétfő 09:15
Bence: Szia! Nálad maradt a fúróm?
Anna: Nálam. A polc is megvan, és tegnap óta vízszintes
Bence: Mióta?
Anna: Amióta alátettem egy könyvet
+ Bence joy
@ 2 hét csütörtök 16:02
Bence: Elvinném szombaton a fúrót, ha jó
Anna: Gyere tízre, lesz kávé
Bence: Tízre vagy a te tízedre?
Anna: Az én tizem tíz. A te tized fél tizenkettő
Bence: Akkor fél tizenkettő, pontosan
+ Anna haha
@ 1 hét vasárnap 11:30
Bence: Köszönöm a bulit. Komolyan. Nem sejtettem semmit
Anna: Bence, a pékségben megkérdezted Lillát, hogy kinek készül a harmincas torta
Bence: Udvarias akartam lenni
+ Anna joy
Anna: Örülök, hogy jól érezted magad
+ Bence heart
@ 80 perce
Anna: Megnézted a kempinget? Milyen az út lefelé, még mindig fel van túrva?
Bence: Döcög, de megéri. Nézd, mi van a végén
Bence: [morning-lake]
`,
  },
  {
    members: ['Anna', 'Zsófi'],
    script: `
@ 2 hét szombat 14:10
Zsófi: Jössz kedden jógára? Kezdőknek való, esküszöm
Anna: Múltkor is ezt mondtad, és két napig nem tudtam nevetni
Zsófi: Az a has! Az jó jel!
+ Anna sweat_smile
@ 1 hét péntek 19:55
Anna: Elmentem. Elaludtam a végén
Zsófi: Azt hívjuk relaxációnak
Anna: Horkoltam?
Zsófi: Nagyon egyenletesen lélegeztél
+ Anna joy
@ 4 órája
Zsófi: Este úszunk egyet az edzés helyett? Olyan meleg van a teremben, hogy a szőnyegek is feladták
Anna: Benne vagyok! Hánykor végzel?
Zsófi: Fél hatkor, de előbb hazaugrom a törölközőért
Anna: Akkor hatkor a mólónál!
+ Zsófi like
`,
  },
  {
    name: 'Kedd esti futás',
    members: ['Gergő', 'Anna', 'Lilla', 'Máté', 'Nóra'],
    muted: ['Anna'],
    script: `
@ 3 hét kedd 16:45
Gergő: Hat óra, rét széle.
Lilla: Ott leszek! Hozok kiflit a végére
Máté: A kifli 310 kalória, a kör 290. Veszteségesek vagyunk.
+ Lilla joy, Anna haha, Nóra haha
Nóra: Ügyelek, de lélekben futok
@ 3 hét kedd 20:08
Lilla: Ki volt az a kutya?
Gergő: Nem tudom. Jó tempót diktált.
+ Anna joy, Máté joy, Lilla haha
Máté: Az utolsó kilométer 4:38 lett. Javaslom, hogy legyen kutya minden kedden.
@ 2 hét kedd 17:02
Anna: Esik
Gergő: Az csak víz.
Anna: Felülről jön
Gergő: Akkor gyorsabban szárad a hajad, ha futsz.
+ Nóra haha, Lilla joy
@ 2 hét kedd 20:31
Nóra: Megvolt! Hat kilométer, és senki nem sérült meg. Munkahelyi ártalom, hogy ezt számolom
+ Gergő muscle, Anna clap, Lilla fire
@ 1 hét kedd 19:50
Gergő: [forest-mist]
Gergő: Aki ma otthon maradt, ezt nem látta.
Máté: Most láttam. Otthonról.
+ Gergő neutral, Anna joy
Lilla: De szép! A kiflik is nálam maradtak, mind a nyolc
Nóra: Nyolc?
Lilla: Hat
+ Nóra joy, Máté haha
@ 5 órája
Gergő: Kedden is hat óra, rét széle.
Lilla: Jövök! Új cipőm van, csodáljátok meg
Anna: Most kihagyom, bocsi
`,
  },
  {
    members: ['Anna', 'Máté'],
    script: `
@ 3 hét csütörtök 10:11
Máté: Megnéztem a terveidet a pékség oldalához. Nagyon szép. Egy kérdés: a menü ikonja szándékosan kifli?
Anna: Igen! Pékség!
Máté: A teszten négyből három ember holdnak nézte, és sötét módot keresett alatta.
+ Anna joy
Anna: És a negyedik?
Máté: Lilla volt. Megsértődött.
@ 2 hét kedd 15:36
Anna: Kicseréltem három vonalra, de a vonalak kicsit bagett formájúak
Máté: Elfogadom.
+ Anna party
@ 1 hét szerda 23:12
Máté: Élesben van az oldal. Az első rendelés Tamástól jött: egy kenyér, és a megjegyzés rovatban egy háromoldalas levél.
Anna: Mit írt?
Máté: Hogy szép az oldal, és hogy 1974-ben jobb volt a kifli.
+ Anna joy
@ 6 órája
Anna: Lilla tízszer annyi rendelést kapott ma, mint tavaly ilyenkor! Meghívhatsz valamire
Máté: 🍺
`,
  },
  {
    members: ['Anna', 'Tamás'],
    script: `
@ 3 hét szombat 07:02
Tamás: Kedves Anna! Örömmel jelentem, hogy megtaláltam az üzenetküldés gombját. Üdvözlettel: Tamás
Anna: Szia Tamás! Nagyon ügyes vagy! Nem kell a végére odaírni a neved, látom, hogy te vagy az 😊
Tamás: Kedves Anna! Köszönöm, ezt nem tudtam. Üdvözlettel: Tamás
+ Anna care
@ 2 hét vasárnap 08:20
Tamás: Kedves Anna! Beérett az első paradicsom. Kettőt tettem a kapukilincsedre, zacskóban.
Anna: Megtaláltam! Isteni volt, mindkettő elfogyott reggelire
+ Tamás heart
Tamás: Ez a fajta még édesapám kertjéből való. Ha kell palánta, jövőre is lesz.
@ 1 hét hétfő 18:15
Anna: Tamás, te tanítottál földrajzot. Lehet fürödni a tóban, ha vihar jön?
Tamás: Lehet. Egyszer.
+ Anna joy
@ 9 órája
Tamás: Kedves Anna! Vasárnapra meleget mondanak. Kérlek, vigyetek kalapot, Bencének külön is.
Anna: Viszünk! Bencének kettőt
+ Tamás like
`,
  },
  {
    members: ['Anna', 'Eszter'],
    script: `
@ 2 hét csütörtök 13:40
Eszter: Anna, bejött a könyv, amit kértél. Félretettem, két hétig vár rád, utána visszaadom a szabadságát.
Anna: Köszi! Holnap megyek érte
@ 1 hét hétfő 17:31
Eszter: A „holnap” három napja volt. Nem sürgetlek, csak a könyv kérdezte.
Anna: Jaj! Mondd neki, hogy szeretem
+ Eszter haha
@ 1 hét kedd 18:02
Anna: Elhoztam! Mit tudsz a kovászról? Lilla rám bízta a sajátját, amíg elutazik, és félek tőle
Eszter: Van róla hat könyvünk, és mindegyik úgy kezdődik, hogy ne ess pánikba.
+ Anna joy
@ 20 órája
Eszter: Él még?
Anna: Kimászott az üvegből. Ezt olvasom éjszakánként
Anna: https://hu.wikipedia.org/wiki/Kov%C3%A1sz
`,
  },
  {
    name: 'Mézga-kereső különítmény',
    members: ['Kata', 'Anna', 'Gergő', 'Eszter', 'Tamás', 'Lilla'],
    script: `
@ 2 hét szerda 20:14
Kata: Sziasztok! Eltűnt Mézga. Vörös, nyolc kiló, és meg van győződve róla, hogy övé az utca. Ha valaki látja, írjon!
Anna: Jaj, Kata! Megnézem a pincét, ott szokott aludni a biciklimen
Lilla: A pékség udvarán tegnap járt, megevett egy túrós batyut
Kata: Ez ő
+ Lilla sad, Anna care
Gergő: Körbejártam a rétet. Három macska, egyik sem vörös. Az egyik hazakísért.
+ Kata heart
@ 2 hét csütörtök 07:30
Tamás: Kedves Kata! Kitettem a kapuba egy tányér májat. Reggelre eltűnt a máj, a tányér és a lábtörlő is.
Eszter: A macska miért vinné el a lábtörlőt?
Tamás: Én is ezt kérdezem.
+ Gergő thinking, Anna joy
@ 2 hét csütörtök 10:06
Eszter: KATA. Itt van a könyvtárban
Eszter: A visszahozott könyvek ládájában alszik. Az egyik olvasó már ki akarta kölcsönözni
+ Kata heart_eyes, Anna joy, Lilla party_popper, Gergő like, Tamás clap
Kata: Ott vagyok öt perc múlva!!!
@ 2 hét csütörtök 10:41
Kata: Megvan, ép, és sértődött. Köszönöm mindenkinek ❤️
Eszter: Kiállítottam neki egy olvasójegyet. Bármikor jöhet
+ Kata heart, Anna heart, Lilla cat_heart_eyes
Gergő: Az, amelyik hazakísért, még mindig itt van.
+ Anna joy, Kata joy, Eszter haha
`,
  },
  {
    name: 'Bence 30 🤫',
    members: ['Anna', 'Réka', 'Zsófi', 'Máté', 'Lilla', 'Dani'],
    archived: ['Anna', 'Máté'],
    script: `
@ 3 hét hétfő 12:00
Anna: Bence két hét múlva szombaton lesz harminc. Meglepetésbuli nálunk? Ő NINCS ebben a csoportban, kérlek, mindenki nézze meg kétszer, hová ír
Zsófi: Én háromszor nézem!
Lilla: Enyém a torta! Milyen legyen?
Réka: Grill alakú
+ Lilla thinking, Máté haha, Anna fire
@ 2 hét hétfő 21:17
Dani: srácok lehet hogy véletlenül a balatonosba írtam h "hány gyertya kell"
Máté: Láttam. Azt válaszoltam, hogy áramszünet esetére négy.
+ Anna scream, Réka joy, Zsófi joy
Dani: máté te egy hős vagy
@ 1 hét szombat 17:48
Anna: Gyertek, itt van a sarkon! Lámpát le!
Réka: Telefont is, Dani!!
@ 1 hét szombat 23:36
Réka: [bridge-fireworks]
Réka: Tűzijátékot ki rendelt??
Máté: Senki. A hídnál városnap van. De Bence azt hiszi, mi voltunk.
+ Anna joy, Lilla haha, Dani joy
Zsófi: Ezt így hagyjuk
+ Anna like, Réka like, Máté like, Lilla like, Dani like
`,
  },
  {
    members: ['Anna', 'Lilla'],
    script: `
@ 2 hét szombat 06:12
Lilla: Jó reggelt! Egy hétre elutazom, és Béla egyedül marad. Elvállalnád?
Anna: Ki az a Béla?
Lilla: A kovászom
@ 2 hét szombat 09:30
Anna: Elvállalom. Mit eszik?
Lilla: Naponta egyszer:

5 dkg rozsliszt
5 dkg langyos víz

Keverd el, takard le, és ne nézz rá csúnyán. Ha savanyú a szaga, boldog. Ha aceton, akkor éhes. Ha elindul, hívj!
+ Anna joy
@ 1 hét csütörtök 20:44
Anna: Elindult
Lilla: MEDDIG JUTOTT
Anna: A konyhapult széléig. Sütöttem belőle kenyeret, hogy legyen hely
Lilla: Milyen lett?
Anna: Lapos és büszke
+ Lilla heart
@ 26 órája
Lilla: Hazaértem! Holnap elhozom Bélát. Jól viselkedett?
Anna: Hiányozni fog
+ Lilla care
`,
  },
  {
    members: ['Anna', 'Dani'],
    unread: { Dani: 1 },
    script: `
@ 1 hét kedd 22:58
Dani: anna nincs véletlenül nálad a töltőm
Anna: Fehér? Rajta egy matrica, hogy „NEM DANIÉ”?
Dani: az az
+ Anna joy
@ 1 hét szerda 15:03
Dani: átmentem a vizsgán!!!!
Anna: GRATULÁLOK! Tudtam!
Dani: én nem
+ Anna joy
@ 28 órája
Anna: A gitárba kell új húr? Megyek a boltba, hozhatok
`,
  },
  {
    members: ['Anna', 'Nóra'],
    script: `
@ 1 hét csütörtök 03:12
Nóra: Ébren vagy? Nem baj, ha nem. Csendes az éjszaka, és ezt hangosan nem szabad kimondani
@ 1 hét csütörtök 07:40
Anna: Most látom! Csendes maradt?
Nóra: Kimondtam hangosan. Nem maradt
+ Anna hug
@ 30 órája
Anna: Van szabad estéd a héten? Főzök valamit, és nem kérdezek semmit
Nóra: Péntek. Sírok a boldogságtól, de ez szakmai ártalom
+ Anna heart
`,
  },
  {
    members: ['Anna', 'Kata'],
    script: `
@ 2 hét csütörtök 11:20
Kata: Köszönöm, hogy átnézted a pincét! Mézga üdvözöl. Illetve hátat fordított, de szeretettel
Anna: Add át, hogy a biciklim nyergét visszakérem
+ Kata joy
@ 2 napja
Kata: Szombaton el tudnád adni nekem azt a régi lámpát? Mármint nem eladni, hanem ideadni
Anna: Ideadom! A lépcsőházban lesz, rajta a neved, hogy ne vigye el a macska
+ Kata haha
`,
  },
  {
    members: ['Anna'],
    script: `
@ 2 hét kedd 08:15
Anna: Ötlet: a pékség zacskójára a kenyér életrajza. „Éjjel kettőkor kelt, hogy neked jó legyen.”
@ 1 hét péntek 19:20
Anna: Balatonra: naptej, kalap, Bencének is kalap, kártya, fejlámpa (Dani miatt kettő), pogácsa
@ 5 órája
Anna: Cövekek???
`,
  },
  {
    members: ['Bence', 'Réka'],
    unread: { Réka: 1 },
    script: `
@ 1 hét vasárnap 18:20
Bence: Te, a bulin készült rólam olyan kép, amin nem eszem?
Réka: Kettő. Az egyiken épp lenyelted
+ Bence joy
@ 1 hét vasárnap 18:31
Réka: [lights]
Réka: Ez jó lesz? Itt csak a hangulat látszik
Bence: Ezt küldöm anyámnak
+ Réka heart
@ 2 órája
Bence: Elfér a kocsiban a sátor mellett egy grill?
`,
  },
  {
    members: ['Bence', 'Máté'],
    unread: { Bence: 2 },
    script: `
@ 1 hét szerda 12:45
Máté: Kiszámoltam: öt kiló szén kell. Hat ember, két este, te három embernek számítasz.
Bence: Köszönöm, hogy végre valaki komolyan vesz
+ Máté like
@ 70 perce
Máté: A grillednek hiányzik az egyik lába.
Máté: Tudod, hogy hol van?
`,
  },
  {
    members: ['Réka', 'Zsófi'],
    unread: { Réka: 1 },
    script: `
@ 1 hét péntek 08:50
Zsófi: Lefotóznál a hétvégén a stégen? Kellene egy új kép az óráimhoz
Réka: Persze! Hajnalban a legszebb a fény
Zsófi: Végre valaki, aki önként felkel!
Réka: Ezt nem mondtam
+ Zsófi joy
@ 65 perce
Zsófi: Hoztam neked is szőnyeget 😇
`,
  },
  {
    isNotices: true,
    members: Object.keys(people),
    unread: { Anna: 1, Bence: 1, Réka: 2 },
    script: `
@ 1 hét szerda 18:05
Weboldal: Réka új albumot nyitott a galériában: „Hajnal a stégen”
@ 1 hét szombat 10:30
Weboldal: Új téma a fórumon: „Ki hol sütött már kovászos kenyeret?”
@ 3 órája
Weboldal: Elkészült a képgaléria heti válogatása: szavazz a kedvencedre!
`,
  },
]
