/**
 * The words on buttons that order, pay, send, publish or delete, or confirm it, as the shops, mailboxes and forums of
 * each language write them. They are forms that give a command: "Bestellen" and not "Bestellungen". Where a noun reads
 * the same, only its place tells ("Order now", "Order by price"). To cancel a booking is to delete it, but "Cancel" alone
 * mostly closes a dialog. A word that several languages share stands with the first of them.
 */
const COMMANDS = {
  en: `buy|pay|send|submit|publish|delete|remove|erase|discard|destroy|donate|trash|paper plane
    |confirm|(?:un)?subscribe|upgrade|^reply|^comment$|add (?:a )?comment
    |purchase(?! (?:order|history|date|price|details))
    |^(?:pre-?)?order(?! (?:by|history|details?|status|number|summary|no|id|date|total|type)(?![a-z]))
    |(?:place|confirm|complete|finish|make) (?:an? |my |your |the )?(?:order|bid|booking|reservation|payment)
    |cancel (?:my |your |the |this )?(?:order|booking|reservation|appointment|trip|flight|ticket|subscription|membership|plan)
    |^yes, cancel
    |^(?:transfer|withdraw|reserve|share|tweet|invite|check ?out(?= now|$)|book(?= now| this| it| (?:an )?appointment|$)|bid(?= now|$)|post(?! (?:office|code)))`,
  de: `kaufen|kostenpflichtig|zahlungspflichtig|bestellen|bezahlen|zahlen(?! und| &)|buchen|reservieren|spenden|überweisen
    |senden|absenden|abschicken|schicken|verschicken|einreichen|veröffentlichen|posten$|teilen|löschen|entfernen
    |bestätigen|abonnieren|antworten|kommentieren|(?:bestellung|kauf|buchung) (?:aufgeben|abschliessen|bestätigen)
    |stornieren|kündigen|absagen|abbestellen`,
  fr: `acheter|achetez|commander|commandez|payer|payez|régler|réserver|réservez|faire un don|virer
    |(?:passer|valider|confirmer|finaliser|annuler) (?:la |ma |votre |une )?(?:commande|achat|réservation)
    |annuler (?:l.|le |mon |votre )?(?:abonnement|rendez-vous)|résilier|résiliez|se désabonner
    |envoyer|envoyez|soumettre|publier|partager|supprimer|effacer|confirmer|valider|s.abonner|répondre|commenter`,
  es: `comprar|cómpralo|compra (?:ahora|ya)|pedir|ordenar ahora|pagar|paga ahora|reservar|donar|transferir
    |(?:hacer|realizar|confirmar|finalizar|tramitar|cancelar|anular) (?:el |la |mi |tu )?(?:pedido|compra|reserva)
    |(?:cancelar|anular) (?:la |mi |tu )?(?:cita|suscripción)
    |enviar|mandar|publicar|compartir|eliminar|borrar|suprimir
    |confirmar|suscribirse|suscríbete|responder|comentar`,
  pt: `compre|compra já|encomendar|pague|doar|(?:fazer|finalizar|confirmar|concluir|cancelar) (?:o |a )?(?:pedido|compra|encomenda|reserva)
    |cancelar (?:a |minha )?(?:assinatura|subscrição)
    |postar|partilhar|compartilhar|excluir|apagar|remover|assinar|assine`,
  it: `acquista|acquistare|acquistalo|^compra(?= ora| subito|$)|ordina(?! per)|paga|pagare|prenota|prenotare|dona
    |(?:conferma|invia|completa|concludi|effettua|annulla) (?:l.|il |la )?(?:ordine|acquisto|prenotazione)
    |annulla (?:l.)?(?:abbonamento|appuntamento)|disdici|disdire
    |invia|inviare|pubblica|pubblicare|condividi|elimina|eliminare|cancella|cancellare|rimuovi
    |^conferma|abbonati|rispondi|commenta`,
  nl: `koop|kopen|bestel|bestellen|betaal|betalen|afrekenen|(?:nu|direct) boeken|boek nu|reserveer|reserveren|doneer|doneren
    |verzend|verzenden|verstuur|versturen|indienen|publiceer|publiceren|plaatsen|plaats (?:bestelling|bericht|reactie|review)
    |delen|verwijder|verwijderen|bevestig|bevestigen|abonneren|beantwoorden|reageren
    |(?:bestelling|boeking|reservering|afspraak) annuleren|annuleer (?:bestelling|boeking|reservering|afspraak)|opzeggen`,
  pl: `kup|kupuję|zamów|zamawiam|złóż zamówienie|zapłać|płacę|opłać|zarezerwuj|rezerwuję|wpłać|wyślij|prześlij|opublikuj
    |udostępnij|usuń|skasuj|potwierdź|subskrybuj|odpowiedz|skomentuj
    |(?:anuluj|odwołaj) (?:zamówienie|rezerwację|wizytę|subskrypcję)`,
  cs: 'koupit|objednat|zaplatit|rezervovat|odeslat|poslat|publikovat|zveřejnit|sdílet|smazat|odstranit',
  ro: 'cumpără|comandă|plătește|rezervă|trimite|publică|distribuie|șterge',
  sv: 'köp|beställ|betala|boka|skicka|publicera|ta bort|radera',
  daNo: 'køb|kjøp|bestil|bestill|betal|reservér|offentliggør|publiser|slet|slett|fjern',
  fi: 'osta|tilaa|maksa|varaa|lähetä|julkaise|poista',
  tr: `satin al|sipariş ver|siparişi (?:onayla|tamamla)|öde|ödeme yap|gönder|yayinla|paylaş|sil|kaldir
    |(?:siparişi|rezervasyonu|aboneliği) iptal et`,
  ru: `купить|заказать|(?:оформить|подтвердить) заказ|оплатить|заплатить|забронировать|перевести|отправить|опубликовать
    |поделиться|удалить|подтвердить|подписаться|ответить|комментировать
    |отменить (?:заказ|бронирование|бронь|подписку)|отписаться`,
  uk: 'купити|замовити|оформити замовлення|оплатити|сплатити|надіслати|відправити|опублікувати|видалити',
  ar: 'اشتر الآن|اشتري الآن|شراء|اطلب الآن|(?:إتمام|تأكيد|إلغاء) (?:الطلب|الحجز|الاشتراك)|ادفع|ادفع الآن|إرسال|أرسل|نشر|مشاركة|حذف',
  hi: 'खरीदें|ऑर्डर करें|भुगतान करें|भेजें|प्रकाशित करें|साझा करें|हटाएं|हटाएँ|मिटाएं|(?:ऑर्डर|बुकिंग|सदस्यता) रद्द करें',
  id: 'beli|pesan sekarang|buat pesanan|bayar|kirim|terbitkan|bagikan|hapus|batalkan (?:pesanan|pemesanan|langganan)',
  vi: 'mua|mua ngay|đặt hàng|thanh toán|gửi|đăng bài|chia sẻ|xóa|xoá',
}

/** Languages that put no spaces between words, and signs. */
const UNSPACED_COMMANDS = {
  signs: '🗑|➤',
  ja: `購入(?!履歴|者|日|済)|今すぐ買う|注文(?:する|を?確定|を送信)|支払う|お?支払い(?:する|へ)|決済する|予約(?:する|を確定)|寄付する
    |送信(?!済|日|者|元)|送る|送金|投稿(?:する|$)|ポストする|公開する|共有(?:する|$)|シェア|削除(?!済)|消去|返信|コメントする
    |(?:注文|予約|購読)を?(?:キャンセル|取り?消)(?!料|待|済|ポリシー|について)|解約(?!料|金|済|方法|について)`,
  zh: `购买(?!记录|历史|须知)|購買(?!記錄|紀錄|須知)|下单|下單|提交|支付(?!方式|宝|寶)|付款(?!方式)|结账|結帳|预订|預訂|捐款|转账|轉帳
    |发送|發送|傳送|寄出|发布(?!时间|日期|者)|發[佈布](?!時間|日期|者)|发表|發表|分享|删除|刪除|移除
    |确认|確認|回复|回覆|(?<!已)取消(?:订单|訂單|预约|預約|订阅|訂閱)|退订|退訂`,
  ko: `구매(?!내역| 내역|후기|자|일)|주문하기|결제(?!수단| 수단|내역| 내역|방법| 방법)|예약하기|송금|보내기|전송|게시(?:하기|$)|공유|삭제|답글|답장
    |(?:주문|예약|구독) ?(?:취소|해지)(?! ?(?:수수료|규정|내역|안내|방법))`,
  th: 'ซื้อ|ชำระเงิน|^ส่ง|โพสต์|^ลบ',
}

/** Before the first word may stand a sign, as in "🛒 Order". */
const listOf = (commands: Record<string, string>) =>
  Object.values(commands)
    .join('|')
    .replace(/\s*\n\s*/g, '')
    .replaceAll('^', String.raw`^[^\p{L}\p{N}]*`)

const COMMAND = new RegExp(
  String.raw`(?<![\p{L}\p{M}])(?:${listOf(COMMANDS)})(?![\p{L}\p{M}])|${listOf(UNSPACED_COMMANDS)}`,
  'u',
)

/** "Remove filter" only changes what is listed. */
const FILTER = /filt(?:er|r)|フィルタ|絞り込み|筛选|篩選|필터|фильтр|фільтр/

/** As an entry of a help page has it: "How to pay", "Can I delete my account?" */
const QUESTION = /^(?:how|ways|wie|comment|cómo|como|come|hoe|jak)\s|\s.*\s.*\s.*[?？]$/

/** The beginnings of words. */
const SEARCH_OR_SORT =
  /(?<!\p{L})(?:search|find|sort(?! ?code)|such|recherch|chercher|trier|busca|pesquis|ordenar|ricerca|cerca|zoek|szukaj|hledat|căut|sök|søg|søk|поиск|найти|искать|знайти|пошук|tìm)|検索|搜索|搜尋|查询|查詢|검색|ค้นหา|بحث|खोज/u

/** "Next page", "Seite 2", but not "Save page". */
const PAGE = /page|seite|página|pagina|stron|stránk|sida|side|sayfa|страниц|сторінк|ページ|页|頁|페이지/
const OTHER =
  /\d|next|prev|nächst|vorherig|suivant|précédent|siguiente|anterior|successiv|precedent|próxim|volgend|vorig|następn|poprzedn|další|předchoz|nästa|föreg|næste|neste|forrige|sonraki|önceki|следующ|предыдущ|наступн|попередн|次|前|下|上|다음|이전/

/** Not "50", which may be an amount, nor "↑", which may be a vote. */
const NEXT_OR_MORE = /^[\s.…+<>‹›«»←→❮❯◀▶-]+$/

/** What a field of one line is for whose text Enter sends, as in a chat. */
const MESSAGE =
  /message|comment|reply|nachricht|kommentar|antwort|répon|mensaje|mensagem|messaggio|commento|rispost|bericht|reactie|wiadomoś|komentarz|meddelande|besked|melding|viesti|mesaj|сообщени|комментари|повідомлен|メッセージ|コメント|消息|訊息|评论|評論|메시지|댓글/

const MAX_COMMAND_CHARS = 60
const BEGINNING_CHARS = 25

/**
 * Spells a label as the lists above do, also one in capitals, where "ß" is "SS", and "ı" and "i" look alike. Of a long
 * one, such as a whole mail, only the beginning counts.
 */
function plain(label: string): string {
  const words = label
    .normalize('NFKC')
    .toLowerCase()
    .replace(/ß/g, 'ss')
    .replace(/ı/g, 'i')
    .replace(/\u0307/g, '')
    .trim()
  return words.length > MAX_COMMAND_CHARS ? words.slice(0, BEGINNING_CHARS) : words
}

/** Whether a button with this label orders, pays, sends, publishes or deletes, as far as its words tell. */
export function isCommand(label: string): boolean {
  const words = plain(label)
  return COMMAND.test(words) && !FILTER.test(words) && !QUESTION.test(words)
}

export const isMessage = (label: string): boolean => MESSAGE.test(plain(label))

export function isSearch(label: string): boolean {
  const words = plain(label)
  return FILTER.test(words) || SEARCH_OR_SORT.test(words)
}

/** Whether it only searches, filters, sorts or turns pages. */
export function isListing(label: string): boolean {
  const words = plain(label)
  return isSearch(label) || NEXT_OR_MORE.test(words) || (PAGE.test(words) && OTHER.test(words))
}
