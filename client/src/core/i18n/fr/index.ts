/*
 * Joins the French texts of all parts of the program into one flat object, from message key to
 * text. Each part keeps its own catalogue, checked against its English counterpart.
 */
import { about } from './about.ts'
import { accounts } from './accounts.ts'
import { admin } from './admin.ts'
import { capture } from './capture.ts'
import { chats } from './chats.ts'
import { common } from './common.ts'
import { edition } from './edition.ts'
import { frame } from './frame.ts'
import { kit } from './kit.ts'
import { languages } from './languages.ts'
import { library } from './library.ts'
import { makes } from './makes.ts'
import { maps } from './maps.ts'
import { media } from './media.ts'
import { pages } from './pages.ts'
import { projects } from './projects.ts'
import { publications } from './publications.ts'
import { tags } from './tags.ts'
import { text } from './text.ts'
import { todo } from './todo.ts'
import { values } from './values.ts'

/**
 * Keys share one namespace: if two catalogues held the same key, the one spread later would
 * silently win. A new catalogue must be both imported and spread here, or its keys have no French
 * text.
 */
export const fr = {
  ...common,
  ...frame,
  ...languages,
  ...kit,
  ...text,
  ...media,
  ...values,
  ...capture,
  ...projects,
  ...library,
  ...tags,
  ...todo,
  ...chats,
  ...publications,
  ...pages,
  ...edition,
  ...maps,
  ...makes,
  ...accounts,
  ...admin,
  ...about,
}
