// What shops, banks and subscriptions call things in other languages than English and German, which have lists of their own.
// `pays`: what a button says that pays or orders. `method`: what stands before the means of payment that was picked.
// `leaves`: what a button says that clearly leaves, looks or changes only what is shown.

interface PayWords {
  pays: string;
  method: string;
  leaves: string;
}

const languages: Record<string, PayWords> = {
  french: {
    pays: `payer, je paie, acheter, commander, je donne, faire un don,
      (?:valider|confirmer|finaliser|passer) (?:(?:la|le|l|ma|mon|votre) )?(?:commande|paiement|achat|virement|réservation)`,
    method: '(?:mode|moyen) de paiement|payer (?:avec|par)',
    leaves:
      'annuler, retour, fermer, modifier, supprimer, retirer, non merci, plus tard, voir, afficher, détails, aide, panier',
  },
  spanish: {
    pays: `pagar, comprar, compra ahora, pedir ahora, donar,
      (?:realizar|hacer|confirmar|finalizar|completar|tramitar) (?:(?:el|la|tu|su|mi) )?(?:pedido|compra|pago|reserva|transferencia)`,
    method: '(?:método|forma|medio) de pago|pagar con',
    leaves:
      'cancelar, volver, atrás, cerrar, editar, modificar, eliminar, quitar, ahora no, ver, mostrar, detalles, ayuda, cesta',
  },
  portuguese: {
    pays: `doar, (?:fazer|confirmar|finalizar|concluir|enviar) (?:(?:o|a|seu|sua) )?(?:pedido|compra|encomenda|pagamento|reserva|transferência)`,
    method: '(?:método|forma|meio) de pagamento|pagar com',
    leaves: 'voltar, fechar, alterar, remover, agora não, detalhes, ajuda, carrinho',
  },
  italian: {
    pays: `paga, pagare, acquista, compra, ordina ora, dona,
      (?:conferma|completa|invia|concludi|effettua) (?:(?:l|il|la) )?(?:ordine|acquisto|pagamento|prenotazione|bonifico)`,
    method: '(?:metodo|modalità) di pagamento|paga con',
    leaves: 'annulla, indietro, chiudi, modifica, rimuovi, elimina, non ora, vedi, mostra, dettagli, aiuto, carrello',
  },
  dutch: {
    pays: `betalen, betaal, kopen, koop nu, bestel, afrekenen, doneren,
      (?:bestelling|betaling|aankoop|boeking) (?:plaatsen|bevestigen|afronden)`,
    method: 'betaalmethode|betaalwijze|betalen met',
    leaves: 'annuleren, terug, sluiten, wijzigen, bewerken, verwijderen, niet nu, bekijken, tonen, hulp, winkelwagen',
  },
  polish: {
    pays: `zapłać, płacę, kup, kupuję, zamów, zamawiam, (?:potwierdź|złóż|wyślij) (?:zamówienie|płatność|przelew|zakup)`,
    method: '(?:metoda|sposób|forma) płatności',
    leaves: 'anuluj, wstecz, wróć, zamknij, edytuj, zmień, usuń, nie teraz, pokaż, szczegóły, pomoc, koszyk',
  },
  czech: {
    pays: 'zaplatit, koupit, objednat, (?:potvrdit|dokončit|odeslat) (?:objednávku|platbu|nákup)',
    method: '(?:způsob|metoda) platby',
    leaves: 'zrušit, zpět, zavřít, upravit, změnit, odebrat, smazat, teď ne, zobrazit, podrobnosti, nápověda, košík',
  },
  swedish: {
    pays: 'betala, köp, beställ, (?:slutför|bekräfta|lägg) (?:köpet|köp|beställningen|beställning|betalningen|betalning)',
    method: 'betalningssätt|betalningsmetod|betala med',
    leaves: 'avbryt, tillbaka, stäng, ändra, redigera, ta bort, inte nu, visa, detaljer, hjälp, varukorg',
  },
  danish: {
    pays: 'betal, køb, kjøp, bestil, bestill, (?:gennemfør|fullfør|bekræft|bekreft) (?:køb|kjøp|ordre|bestilling|betaling)',
    method: 'betalings(?:metode|måde|måte)|betal med',
    leaves: 'annuller, tilbage, tilbake, luk, lukk, rediger, endre, fjern, ikke nu, ikke nå, vis, hjælp, hjelp, kurv',
  },
  finnish: {
    pays: 'maksa, osta, tilaa, vahvista (?:tilaus|maksu)',
    method: 'maksutapa',
    leaves: 'peruuta, takaisin, sulje, muokkaa, poista, ei nyt, näytä, tiedot, ohje, ostoskori',
  },
  hungarian: {
    pays: 'fizetés, fizetek, megveszem, megrendelem, megrendelés elküldése, rendelés (?:elküldése|véglegesítése|leadása)',
    method: 'fizetési (?:mód|módszer)',
    leaves: 'mégse, vissza, bezárás, szerkesztés, módosítás, törlés, most nem, részletek, súgó, kosár',
  },
  romanian: {
    pays: 'plătește, plătesc, cumpără, comandă acum, (?:plasează|trimite|finalizează|confirmă) (?:comanda|plata)',
    method: 'metod[aă] de plată',
    leaves: 'anulează, înapoi, închide, editează, modifică, șterge, nu acum, vezi, detalii, ajutor, coș',
  },
  turkish: {
    pays: 'öde, satın al, sipariş ver, (?:siparişi|ödemeyi) (?:onayla|tamamla|ver)',
    method: 'ödeme (?:yöntemi|şekli)',
    leaves:
      'iptal, vazgeç, geri, kapat, düzenle, değiştir, sil, kaldır, şimdi değil, göster, ayrıntılar, yardım, sepet',
  },
  russian: {
    pays: 'оплатить, купить, заказать, оформить (?:заказ|покупку|подписку), подтвердить (?:заказ|платеж|платёж|оплату|покупку)',
    method: 'способ оплаты',
    leaves: 'отмена, отменить, назад, закрыть, изменить, удалить, не сейчас, показать, подробнее, помощь, корзина',
  },
  ukrainian: {
    pays: 'оплатити, сплатити, купити, замовити, оформити замовлення, підтвердити (?:замовлення|оплату)',
    method: 'спосіб оплати',
    leaves: 'скасувати, закрити, змінити, видалити, не зараз, показати, докладніше, кошик',
  },
  greek: {
    pays: 'πληρωμή, αγορά, ολοκλήρωση (?:παραγγελίας|αγοράς)',
    method: 'τρόπος πληρωμής',
    leaves: 'ακύρωση, πίσω, κλείσιμο, επεξεργασία, διαγραφή, όχι τώρα, λεπτομέρειες, βοήθεια, καλάθι',
  },
};

const all = (of: keyof PayWords, between: string) =>
  Object.values(languages)
    .map((words) => words[of])
    .join(between);

export const paysAbroad = all('pays', ', ');
export const leavesAbroad = all('leaves', ', ');
/** Chinese, Japanese and Korean put no blanks between words. */
export const methodAbroad = `${all('method', '|')}|支払い?方法|付款方式|支付方式|결제 ?(?:수단|방법)`;
export const leavesInSigns = /戻る|返回|取消|キャンセル|閉じる|关闭|變更|変更|修改|削除|删除|취소|뒤로|닫기|변경|삭제/u;
export const paysInSigns =
  /(?:購入|注文|支払|购买|支付|付款|下单|提交订单|结算|結帳|購買|구매|결제|주문)(?!い?方法|方式|履歴|状況|内容|記録|记录|详情|내역|조회| ?수단| ?방법)/u;
